// Checks a post as its network would before publishing, and offers fixes that create a new version of its file.
import { execFile } from 'node:child_process';
import { stat } from 'node:fs/promises';
import { promisify } from 'node:util';
import type { HubFiles } from './files.ts';
import { limitsCatalog } from './limits.ts';
import { currentVersion, readyVersions, type Item, type Version } from './records.ts';

const run = promisify(execFile);

interface PostProblem {
  severity: 'block' | 'warn';
  message: string;
  message_he: string;
  fix?: string;
  fix_params?: Record<string, unknown>;
}

interface Limits {
  formats?: string[];
  max_bytes?: number;
  max_s?: number;
  min_s?: number;
  ratios?: number[];
}

const CAPTION_MAX: Record<string, number> = { twitter: 280, threads: 500, bluesky: 300 };
const FORMATS = ['post', 'story', 'reel'] as const;

const networkOf = (id: string) =>
  limitsCatalog.platforms.find((one) => one.id === id) as
    | {
        label: string;
        limits: Record<string, Record<string, Limits>>;
        carousel_max?: number;
        [format: string]: unknown;
      }
    | undefined;

export function takes(network: string, format: string, kind: string) {
  const offered = networkOf(network)?.[format] as { kinds?: string[] } | undefined;
  return !!offered && (!offered.kinds || offered.kinds.includes(kind));
}

const captionOf = (item: Item, network: string) => {
  const copy =
    item.copy.find(({ platform }) => platform === network) ??
    item.copy.find(({ platform }) => platform === 'default');
  return [copy?.hook, copy?.caption, copy?.cta].filter(Boolean).join('\n\n');
};

const goingOut = (item: Item) =>
  readyVersions(item).find(({ id }) => id === item.approved_version_id) ?? currentVersion(item);

const clock = (seconds: number) =>
  `${Math.floor(seconds / 60)}:${String(Math.round(seconds % 60)).padStart(2, '0')}`;

export async function problemsOf(item: Item, network: string, format: string, files: HubFiles) {
  const entry = networkOf(network);
  if (!entry) return [];
  const { label } = entry;
  const problems: PostProblem[] = [];
  const block = (message: string, message_he: string, fix?: string, fix_params?: Record<string, unknown>) =>
    problems.push({ severity: 'block', message, message_he, fix, fix_params });

  if (!takes(network, format, item.kind)) {
    const other = FORMATS.find((one) => takes(network, one, item.kind));
    block(
      `${label} doesn’t take this as a ${format}.`,
      `${label} לא מקבל את התוכן הזה בפורמט הזה.`,
      other && 'format',
      { format: other },
    );
    return problems;
  }
  const words = captionOf(item, network);
  const most = CAPTION_MAX[network];
  if (item.kind === 'text' && !words) block('The post has no text yet.', 'לפוסט אין עדיין טקסט.', 'caption');
  if (most && words.length > most)
    block(
      `${label} takes up to ${most} characters. This text has ${words.length}.`,
      `${label} מקבל עד ${most} תווים. בטקסט הזה יש ${words.length}.`,
      'caption',
    );
  if (item.kind === 'text') return problems;

  const version = goingOut(item);
  if (!version) {
    block('The content has no file yet.', 'לתוכן אין עדיין קובץ.');
    return problems;
  }
  if (item.kind === 'carousel') {
    const room = entry.carousel_max ?? 20;
    if (item.slides.length < 2)
      block('A carousel needs at least two slides.', 'בקרוסלה צריכות להיות לפחות שתי שקופיות.', 'slides');
    if (item.slides.length > room)
      block(`${label} takes up to ${room} slides.`, `${label} מקבל עד ${room} שקופיות.`, 'slides');
  }
  const kind = version.media_type.startsWith('image/') ? 'image' : 'video';
  const limits = entry.limits[format]?.[kind];
  if (!limits) return problems;
  const path = await files.pathOf(version.media_url);
  const size = path ? (await stat(path)).size : 0;
  const ending = version.media_type.split('/')[1]!.replace('quicktime', 'mov').replace('jpeg', 'jpg');
  const endings = (limits.formats ?? []).map((one) => one.replace('.', '').toLowerCase());
  const id = { version_id: version.id };

  if (endings.length && !endings.includes(ending))
    block(
      `${label} doesn’t take ${ending.toUpperCase()} files.`,
      `${label} לא מקבל קובצי ${ending.toUpperCase()}.`,
      'convert',
      { ...id, to: kind === 'video' ? 'mp4' : 'jpg' },
    );
  if (limits.max_bytes && size > limits.max_bytes)
    block(`The file is too big for ${label}.`, `הקובץ גדול מדי עבור ${label}.`, 'compress', {
      ...id,
      max_bytes: limits.max_bytes,
    });
  if (limits.max_s && (version.duration_s ?? 0) > limits.max_s + 0.5)
    block(
      `${label} takes videos up to ${clock(limits.max_s)}. This one is ${clock(version.duration_s!)}.`,
      `${label} מקבל סרטונים עד ${clock(limits.max_s)}. אורך הסרטון הזה ${clock(version.duration_s!)}.`,
      'trim',
      { ...id, max_s: limits.max_s },
    );
  const [least = 0, widest = Infinity] = limits.ratios ?? [];
  const ratio = (version.width ?? 1) / (version.height ?? 1);
  if (ratio < least - 0.01 || ratio > widest + 0.01)
    problems.push({
      severity: 'warn',
      message: `The frame doesn’t fit ${label}, which will crop it.`,
      message_he: `המסגרת לא מתאימה ל־${label}, והתמונה תיחתך.`,
      fix: 'fit',
      fix_params: { ...id, ratio: ratio < least ? least : widest },
    });
  return problems;
}

/** Makes a copy of the file `from` without the problem, and returns the copy's path. */
export async function fixFile(
  from: string,
  action: string,
  params: Record<string, unknown>,
  isVideo: boolean,
) {
  const to = `${from}.${action}-${Date.now()}.${isVideo ? 'mp4' : 'jpg'}`;
  const number = (value: unknown, usual: number) => Number(value) || usual;
  const ratio = number(params.ratio, 1);
  const ways: Record<string, string[]> = {
    trim: ['-t', String(number(params.max_s, 60)), '-c', 'copy'],
    compress: isVideo ? ['-b:v', '500k'] : ['-q:v', '12'],
    convert: [],
    fit: ['-vf', `pad='max(iw,ceil(ih*${ratio}/2)*2)':'max(ih,ceil(iw/${ratio}/2)*2)':-1:-1`],
  };
  const way = ways[action];
  if (!way) throw new Error('This can’t be fixed here');
  await run('ffmpeg', ['-v', 'error', '-y', '-i', from, ...way, to]);
  return to;
}

export const isPicture = ({ media_type }: Version) => media_type.startsWith('image/');
