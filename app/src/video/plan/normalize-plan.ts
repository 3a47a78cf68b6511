/** Turns an agent's plan into the record that a render reads. Limits values, and refuses senseless ones. */
import { asFields, asList, textOrJson, type Fields } from '../../foundation/outside-values.ts';
import { checkSource } from './plan-sources.ts';
import { bounded, num, oneOf, wholeBounded } from './values.ts';
import {
  ASPECTS,
  CAPTION_POSITIONS,
  CAPTION_STYLES,
  FITS,
  MOTIONS,
  PLAN_VERSION,
  PlanError,
  TRANSITIONS,
  type Aspect,
  type CaptionWord,
  type Music,
  type PunchIn,
  type SilenceRemoval,
  type TimeRange,
  type VideoCaptions,
  type VideoExport,
  type VideoOverlay,
  type VideoPlan,
  type VideoScene,
  type Voiceover,
} from './video-plan.ts';

const MAX_SCENES = 80;
const MAX_OVERLAYS = 80;
/** The longest scene made of a page or an image. */
const MAX_SECONDS = 1800;
const MAX_HTML_CHARS = 400_000;
const MAX_EXPORTS = 4;
const MAX_ASSETS = 200;
const MAX_WORDS = 20_000;
const MAX_PUNCH_INS = 200;
const MAX_HIGHLIGHTS = 200;
const MAX_SCRIPT_CHARS = 20_000;

export function normalizePlan(raw: unknown): VideoPlan {
  if (!raw || typeof raw !== 'object') throw new PlanError('the plan must be an object');
  const plan = raw as Fields;
  const version = num(plan.version, PLAN_VERSION);
  if (version !== PLAN_VERSION)
    throw new PlanError(`this app renders plan version ${PLAN_VERSION}, not ${version}`);

  const aspect = oneOf(ASPECTS, plan.aspect, '9:16');
  const scenes = readScenes(asList(plan.scenes));
  const overlays = readOverlays(asList(plan.overlays));
  const voiceover = readVoiceover(asFields(plan.voiceover));
  const music = readMusic(asFields(plan.music));
  const captions = readCaptions(plan.captions, voiceover);
  const exports = readExports(asList(plan.exports), aspect);
  const assets = readAssets(asFields(plan.assets));
  const filename = cleanFilename(textOrJson(plan.filename || plan.title || 'video'));
  return {
    version: PLAN_VERSION,
    title: plan.title ? textOrJson(plan.title).slice(0, 160) : filename,
    filename,
    output_dir: textOrJson(plan.output_dir || ''),
    assets,
    aspect,
    quality: oneOf(['720p', '1080p', '4k'], plan.quality, '1080p'),
    fps: wholeBounded(plan.fps, 30, 12, 60),
    scenes,
    overlays,
    transition: readTransition(plan.transition),
    voiceover,
    music,
    captions,
    grade: 'grade' in plan ? plan.grade : { preset: 'natural' },
    loudness: plan.loudness === false ? null : bounded(plan.loudness, -14, -30, -8),
    exports,
  };
}

/** Reads words with their times from a plan or the speech service, as `[text, start, end]` or as records. */
export function cleanWords(list: unknown, where: string): CaptionWord[] {
  return asList(list)
    .slice(0, MAX_WORDS)
    .flatMap((item, index) => {
      const fields = asFields(item);
      const [said, from, to] = Array.isArray(item)
        ? (item as unknown[])
        : [fields.text || fields.word, fields.start, fields.end];
      const text = textOrJson(said || '').trim();
      if (!text) return [];
      const [start, end] = [num(from), num(to)];
      if (!(start >= 0 && end >= start)) throw new PlanError(`${where}[${index}]: a word needs start <= end`);
      return [{ text, start, end }];
    })
    .sort((one, other) => one.start - other.start);
}

function readScenes(list: unknown[]): VideoScene[] {
  if (!list.length) throw new PlanError('the plan needs at least one scene');
  if (list.length > MAX_SCENES) throw new PlanError(`at most ${MAX_SCENES} scenes`);
  return list.map((raw, index) => readScene(asFields(raw), `scenes[${index}]`));
}

function readScene(raw: Fields, where: string): VideoScene {
  const duration = () => {
    const seconds = num(raw.duration);
    if (seconds > 0 && seconds <= MAX_SECONDS) return seconds;
    throw new PlanError(`${where}: an ${textOrJson(raw.kind)} scene needs a duration in seconds`);
  };
  if (raw.kind === 'html') return { kind: 'html', duration: duration(), html: checkHtml(raw.html, where) };
  if (raw.kind === 'image') {
    return {
      kind: 'image',
      duration: duration(),
      source: checkSource(raw.source, where),
      motion: oneOf(MOTIONS, raw.motion, 'zoomin'),
      fit: oneOf(FITS, raw.fit, 'cover'),
      ...ownGrade(raw),
    };
  }
  if (raw.kind !== 'footage') throw new PlanError(`${where}: kind must be html, footage or image`);

  const begin = Math.max(0, num(raw.in, 0));
  const out = raw.out === undefined || raw.out === null ? null : num(raw.out);
  if (out !== null && !(out > begin)) throw new PlanError(`${where}: out must be after in`);
  return {
    kind: 'footage',
    source: checkSource(raw.source, where),
    in: begin,
    out,
    cuts: cleanRanges(raw.cuts, `${where}.cuts`),
    remove_silences: raw.remove_silences ? readSilenceRemoval(asFields(raw.remove_silences)) : null,
    speed: bounded(raw.speed, 1, 0.25, 4),
    zooms: cleanZooms(raw.zooms, `${where}.zooms`),
    fit: oneOf(FITS, raw.fit, ''),
    focus_x: bounded(raw.focus_x, 0.5, 0, 1),
    volume: bounded(raw.volume, 1, 0, 4),
    mute: Boolean(raw.mute),
    ...ownGrade(raw),
  };
}

/** Reads the colour grade of a scene or overlay. If it is missing, the plan's is used; null means "natural". */
const ownGrade = (raw: Fields) => ('grade' in raw ? { grade: raw.grade } : {});

const readSilenceRemoval = (raw: Fields): SilenceRemoval => ({
  threshold_db: bounded(raw.threshold_db, -35, -70, -10),
  min_silence: bounded(raw.min_silence, 0.45, 0.15, 5),
  keep: bounded(raw.keep, 0.12, 0, 1),
});

function cleanRanges(list: unknown, where: string): TimeRange[] {
  return asList(list).map((item, index) => {
    const raw = asFields(item);
    const [from, to] = [num(raw.from ?? raw.start), num(raw.to ?? raw.end)];
    if (!(from >= 0 && to > from)) throw new PlanError(`${where}[${index}]: needs from < to (seconds)`);
    return { from, to };
  });
}

function cleanZooms(list: unknown, where: string): PunchIn[] {
  return asList(list)
    .slice(0, MAX_PUNCH_INS)
    .map((item, index) => {
      const raw = asFields(item);
      const [start, end] = [num(raw.start), num(raw.end)];
      if (!(start >= 0 && end > start))
        throw new PlanError(`${where}[${index}]: needs start < end (seconds, scene time)`);
      return {
        start,
        end,
        scale: bounded(raw.scale, 1.15, 1, 3),
        x: bounded(raw.x, 0.5, 0, 1),
        y: bounded(raw.y, 0.42, 0, 1),
        ease: bounded(raw.ease, 0.25, 0, 2),
      };
    });
}

/** Reads the overlays before it checks their number, so that a mistake in an overlay is reported first. */
function readOverlays(list: unknown[]): VideoOverlay[] {
  const overlays = list
    .slice(0, MAX_OVERLAYS)
    .map((raw, index) => readOverlay(asFields(raw), `overlays[${index}]`));
  if (list.length > MAX_OVERLAYS) throw new PlanError(`at most ${MAX_OVERLAYS} overlays`);
  return overlays;
}

function readOverlay(raw: Fields, where: string): VideoOverlay {
  const placed = { start: num(raw.start), duration: num(raw.duration) };
  if (!(placed.start >= 0 && placed.duration > 0))
    throw new PlanError(`${where}: needs start >= 0 and duration > 0 (seconds, final timeline)`);
  const kind = textOrJson(raw.kind || 'html');
  if (kind === 'html') {
    return { kind, ...placed, html: checkHtml(raw.html, where), transparent: raw.transparent !== false };
  }
  if (kind !== 'broll') throw new PlanError(`${where}: kind must be html or broll`);
  return {
    kind,
    ...placed,
    source: checkSource(raw.source, where),
    in: Math.max(0, num(raw.in, 0)),
    fit: oneOf(FITS, raw.fit, 'cover'),
    mute: raw.mute !== false,
    volume: bounded(raw.volume, 0, 0, 4),
    ...ownGrade(raw),
  };
}

function checkHtml(value: unknown, where: string): string {
  const html = textOrJson(value || '');
  if (!html.trim()) throw new PlanError(`${where}: html is empty`);
  if (html.length > MAX_HTML_CHARS)
    throw new PlanError(`${where}: html is longer than ${MAX_HTML_CHARS} characters`);
  return html;
}

function readTransition(raw: unknown): VideoPlan['transition'] {
  const isRecord = raw !== null && typeof raw === 'object';
  const { type: named, duration } = isRecord ? asFields(raw) : { type: raw, duration: undefined };
  const type = oneOf(TRANSITIONS, named, 'cut');
  return { type, duration: type === 'cut' ? 0 : bounded(duration, 0.4, 0.1, 2) };
}

function readVoiceover(raw: Fields): Voiceover | null {
  if (!raw.source) return null;
  return {
    source: checkSource(raw.source, 'voiceover'),
    start: Math.max(0, num(raw.start, 0)),
    volume: bounded(raw.volume, 1, 0, 4),
    words: cleanWords(raw.words, 'voiceover.words'),
    text: textOrJson(raw.text || '').slice(0, MAX_SCRIPT_CHARS),
  };
}

function readMusic(raw: Fields): Music | null {
  if (!raw.source) return null;
  return {
    source: checkSource(raw.source, 'music'),
    volume: bounded(raw.volume, 0.18, 0, 2),
    duck: raw.duck !== false,
    fade_in: bounded(raw.fade_in, 0.6, 0, 10),
    fade_out: bounded(raw.fade_out, 1.5, 0, 15),
    start: Math.max(0, num(raw.start, 0)),
    offset: Math.max(0, num(raw.offset, 0)),
  };
}

function readCaptions(value: unknown, voiceover: Voiceover | null): VideoCaptions | null {
  const raw = asFields(value);
  if (raw !== value || raw.enabled === false) return null;
  const usual = asList(raw.words).length ? 'words' : voiceover ? 'voiceover' : 'audio';
  return {
    from: oneOf(['voiceover', 'audio', 'words'], raw.from, usual),
    words: cleanWords(raw.words, 'captions.words'),
    text: textOrJson(raw.text || '').slice(0, MAX_SCRIPT_CHARS),
    language: textOrJson(raw.language || '').slice(0, 12),
    style: oneOf(CAPTION_STYLES, raw.style, 'bold'),
    position: oneOf(CAPTION_POSITIONS, raw.position, 'lower'),
    highlight: asList(raw.highlight)
      .map((word) => textOrJson(word || '').trim())
      .filter(Boolean)
      .slice(0, MAX_HIGHLIGHTS),
    accent: colour(raw.accent, '#FFD400'),
    color: colour(raw.color, '#FFFFFF'),
    max_words: wholeBounded(raw.max_words, 0, 0, 12),
    font: textOrJson(raw.font || '')
      .replace(/[^\w -]/g, '')
      .slice(0, 60),
    size: bounded(raw.size, 1, 0.5, 2),
  };
}

const colour = (value: unknown, otherwise: string) =>
  typeof value === 'string' && /^#[\da-f]{3,8}$/i.test(value) ? value : otherwise;

function readExports(list: unknown[], aspect: Aspect): VideoExport[] {
  if (!list.length) return [{ aspect, fit: '' }];
  if (list.length > MAX_EXPORTS) throw new PlanError(`at most ${MAX_EXPORTS} exports`);
  const exports = list.map((item, index): VideoExport => {
    const raw = typeof item === 'string' ? { aspect: item } : asFields(item);
    const known = oneOf(ASPECTS, raw.aspect, '');
    if (!known) throw new PlanError(`exports[${index}]: aspect must be one of ${ASPECTS.join(', ')}`);
    return { aspect: known, fit: oneOf(FITS, raw.fit, '') };
  });
  const again = exports.find(
    (one, index) => exports.findIndex(({ aspect }) => aspect === one.aspect) < index,
  );
  if (again) throw new PlanError(`exports: ${again.aspect} twice`);
  return exports;
}

/**
 * Maps the names of the files in the plan's `assets` to their sources. A map, because a file may be called "__proto__".
 */
function readAssets(raw: Fields): Map<string, string> {
  const entries = Object.entries(raw);
  if (entries.length > MAX_ASSETS) throw new PlanError(`at most ${MAX_ASSETS} assets`);
  return new Map(
    entries.map(([name, source]) => {
      if (!/^\w[\w.-]{0,100}$/.test(name) || name.includes('..')) {
        const shown = JSON.stringify(name);
        throw new PlanError(`assets: ${shown} is not a plain file name (letters, digits, . - _)`);
      }
      return [name, checkSource(source, `assets.${name}`)];
    }),
  );
}

function cleanFilename(wanted: string): string {
  const name = wanted
    .replace(/\.(mp4|mov|webm)$/i, '')
    .replace(/[<>:"/\\|?*\0-\x1f]/g, ' ')
    .replace(/\s+/g, ' ')
    .trim()
    .slice(0, 80);
  return name || 'video';
}
