// Checks whether the networks on which a file is to be posted accept it.
import { hoursMinutesSeconds } from '../../../shared/platform-time.ts';
import { formatNumber, inUnit } from '../../../words/figures.ts';
import { networkLabel } from '../../kits/social/index.ts';
import { named, t, type HubWord } from '../words.ts';
import {
  FORMATS,
  limitsOf,
  takes,
  type Catalog,
  type FileLimits,
  type Format,
  type NetworkLimits,
} from './catalog.ts';
import type { MediaFacts } from './media-facts.ts';

export interface Problem {
  /** "block": the file can't be published as it is; "warn": the post won't look right. */
  severity: 'block' | 'warn';
  text: string;
  /** The network with the problem. Empty for a problem of the file itself. */
  network: string;
}

const frames: [name: string, ratio: number][] = [
  ['9:16', 9 / 16],
  ['4:5', 0.8],
  ['1:1', 1],
  ['16:9', 16 / 9],
  ['1.91:1', 1.91],
  ['3:4', 0.75],
];

function frameName(width: number, height: number) {
  const known = frames.find(([, ratio]) => Math.abs(ratio - width / height) <= 0.02);
  return known?.[0] ?? `${width}×${height}`;
}

/** The size in decimal units: 1 MB is 1,000,000 bytes. */
export function formatBytes(bytes: number): string {
  const size = Number(bytes) || 0;
  if (size >= 1e9) return inUnit(formatNumber(Math.round(size / 1e8) / 10), 'GB');
  return size >= 1e6
    ? inUnit(Math.round(size / 1e6), 'MB')
    : inUnit(Math.max(1, Math.round(size / 1e3)), 'KB');
}

export const formatLength = (seconds: number) => hoursMinutesSeconds((Number(seconds) || 0) * 1000);

function hintFor({ ending, media }: MediaFacts): HubWord {
  if (/^hei[cf]$/.test(ending)) return 'media.hintHeic';
  if (ending === 'gif') return 'media.hintGif';
  return media === 'video' ? 'media.hintVideo' : 'media.hintImage';
}

const asJpg = (ending: string) => (ending === 'jpeg' ? 'jpg' : ending);

function problemsFor(facts: MediaFacts, limits: FileLimits, p: string): Omit<Problem, 'network'>[] {
  const { ending, size, seconds, width, height, media } = facts;
  const { endings, maxBytes, maxSeconds, minSeconds, ratios } = limits;
  const found: Omit<Problem, 'network'>[] = [];
  const block = (text: string) => found.push({ severity: 'block', text });

  if (endings.length && !endings.map(asJpg).includes(asJpg(ending)))
    block(t('media.badType', { p, ext: ending.toUpperCase(), hint: t(hintFor(facts)) }));
  if (maxBytes && size > maxBytes)
    block(t('media.tooBig', { p, max: formatBytes(maxBytes), size: formatBytes(size) }));
  if (media === 'video' && seconds !== undefined) {
    const len = formatLength(seconds);
    if (maxSeconds && seconds > maxSeconds + 0.5)
      block(t('media.tooLong', { p, max: formatLength(maxSeconds), len }));
    if (minSeconds && seconds < minSeconds - 0.05)
      block(t('media.tooShort', { p, min: formatLength(minSeconds), len }));
  }
  if (width && height && ratios) {
    const ratio = width / height;
    if (ratio < ratios[0] - 0.01 || ratio > ratios[1] + 0.01)
      found.push({ severity: 'warn', text: t('media.ratio', { p, r: frameName(width, height) }) });
  }
  return found;
}

/**
 * Returns no problems if at least one suitable format of the network accepts the file. Otherwise returns the problems
 * found for the first suitable format.
 */
function networkProblems(facts: MediaFacts, network: NetworkLimits, kind: string) {
  const { formats, files, id } = network;
  const fits = (format: Format) =>
    takes(formats[format], facts.media) || (kind === 'carousel' && takes(formats[format], kind));
  const limits = FORMATS.flatMap((format) => (fits(format) && files[format]?.[facts.media]) || []);
  const label = networkLabel(id) === id ? network.label || id : networkLabel(id);
  const found = limits.map((one) => problemsFor(facts, one, label));
  return found.every((problems) => problems.length) ? (found[0] ?? []) : [];
}

export function mediaProblems(
  facts: MediaFacts,
  catalog: Catalog | undefined,
  { platforms, kind }: { platforms: readonly string[]; kind: string },
): Problem[] {
  if (kind === 'text') return [{ severity: 'block', text: t('media.textNoFile'), network: '' }];
  const problems: Problem[] = [];
  const isOther =
    (kind === 'video' && facts.media === 'image') || (kind === 'image' && facts.media === 'video');
  if (isOther) {
    const text = t('media.wrongKind', { k: named('kinds', kind), f: named('kinds', facts.media) });
    problems.push({ severity: 'warn', text, network: '' });
  }
  for (const network of platforms) {
    const entry = limitsOf(catalog, network);
    if (entry && facts.media !== 'other')
      problems.push(...networkProblems(facts, entry, kind).map((problem) => ({ ...problem, network })));
  }
  return problems;
}
