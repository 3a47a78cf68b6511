// The rules for lengths, prices and models.
import { serverDate } from '../../shared/platform-time.ts';
import { dollars } from '../../words/figures.ts';
import { asFilled } from '../../words/isolate.ts';
import { lookupLanguage } from '../../words/lookup.ts';
import type { Job, Model, Models, Quote } from './records.ts';

export const PROMPT_MAX = 4000;
export const STORY_MAX = 24_000;
export const SEGMENT_MAX = 2600;
export const MAX_SEGMENTS = 8;
const CLIP_SECONDS = 15;

export const money = (amount = 0) => asFilled(dollars(amount, 2), lookupLanguage());

/** A length of time, such as "59s", "1m" or "1m 15s". */
export function seconds(total = 0): string {
  const left = Math.max(0, total);
  if (left < 60) return `${left}s`;
  const minutes = Math.floor(left / 60);
  const rest = left - 60 * minutes;
  return rest ? `${minutes}m ${rest}s` : `${minutes}m`;
}

/** The time since `time`, such as "30s" or "2m 5s"; empty for an invalid time. */
export function since(time: string, now = Date.now()): string {
  const at = serverDate(time).getTime();
  if (!time || Number.isNaN(at)) return '';
  const total = Math.max(0, Math.floor((now - at) / 1000));
  return total < 60 ? `${total}s` : `${Math.floor(total / 60)}m ${total % 60}s`;
}

/** The owner's choices for a video. What the owner has written for the video, such as its prompt, is in `Texts`. */
export interface Choices {
  model: string;
  duration: number;
  resolution: string;
  aspect: string;
  isLong: boolean;
  longDuration: number;
  isManual: boolean;
  avatarId: string;
  voiceId: string;
  speed: number;
  hasCaptions: boolean;
}

export const firstChoices = (): Choices => ({
  model: 'seedance-2',
  duration: 15,
  resolution: '480p',
  aspect: 'auto',
  isLong: false,
  longDuration: 30,
  isManual: false,
  avatarId: '',
  voiceId: '',
  speed: 1,
  hasCaptions: false,
});

export const modelOf = ({ models }: Models, { model }: Pick<Choices, 'model'>): Model =>
  models.find(({ id }) => id === model) ?? models[0]!;

export const lengthsOf = (meta: Models, model: Model) => ({
  least: model.least ?? meta.least,
  most: model.most ?? meta.most,
});

/** The nearest length that the model makes. */
export function heldDuration(meta: Models, model: Model, duration: number): number {
  const { durations } = model;
  if (durations?.includes(duration)) return duration;
  if (durations)
    return durations.reduce((best, one) =>
      Math.abs(one - duration) < Math.abs(best - duration) ? one : best,
    );
  const { least, most } = lengthsOf(meta, model);
  return Math.min(most, Math.max(least, duration));
}

/** Changes the model, and adjusts the choices that it doesn't allow. */
export function withModel(choices: Choices, meta: Models, model: Model): Choices {
  const next = { ...choices, model: model.id, duration: heldDuration(meta, model, choices.duration) };
  if (model.provider === 'heygen') return { ...next, isLong: false, resolution: '720p' };
  const { resolutions, resolutionDefault } = model;
  if (resolutions && !resolutions.includes(choices.resolution))
    next.resolution = resolutionDefault || resolutions[0] || choices.resolution;
  return next;
}

export const clipCount = ({ longDuration }: Pick<Choices, 'longDuration'>) =>
  Math.round(longDuration / CLIP_SECONDS);
export const writtenClips = (choices: Choices) => Math.min(MAX_SEGMENTS, clipCount(choices));
export const clipRange = (index: number) => ({
  index: index + 1,
  start: CLIP_SECONDS * index,
  end: CLIP_SECONDS * (index + 1),
});

export interface Texts {
  prompt: string;
  story: string;
  clips: string[];
  voiceStyle: string;
}

/** Clips written one by one must all have text. Other long videos need a prompt or a story, short ones a prompt. */
export function hasText({ prompt, story, clips }: Texts, choices: Choices): boolean {
  if (!choices.isLong) return !!prompt.trim();
  if (!choices.isManual) return !!(prompt.trim() || story.trim());
  return clips.slice(0, writtenClips(choices)).every((clip) => clip.trim());
}

export const missingCents = (quote: Quote | undefined, spendable: number) =>
  Math.max(0, (quote?.cents ?? 0) - spendable);

interface Price {
  usd: number;
  isEstimated: boolean;
}

/**
 * What the owner paid. An admin (an owner whom the platform counts as an administrator) pays nothing, and sees the
 * provider's price.
 */
function priceOf(job: Job, isAdmin: boolean): Price | undefined {
  if (job.chargedUsd > 0) return { usd: job.chargedUsd, isEstimated: false };
  if (!isAdmin || job.costUsd === undefined) return undefined;
  return { usd: job.costUsd, isEstimated: job.isCostEstimated };
}

export function factsLine(job: Job, isAdmin: boolean): string {
  const price = priceOf(job, isAdmin);
  return [
    job.model,
    `${job.duration}s`,
    job.resolution,
    (job.aspect || 'auto').toUpperCase(),
    price && `${price.isEstimated ? '~' : ''}${money(price.usd)}`,
  ]
    .filter(Boolean)
    .join(' · ');
}

/** Whether the form holds a text that isn't stored with any video. */
export function isOnlyInForm(
  { prompt, story, voiceStyle, clips }: Texts,
  jobs: readonly Job[] = [],
): boolean {
  const stored = new Set(
    jobs.flatMap((job) => [job.prompt, job.summary, job.story, job.voiceStyle, ...job.clips]).map(trimmed),
  );
  return [prompt, story, voiceStyle, ...clips].map(trimmed).some((text) => text && !stored.has(text));
}
const trimmed = (text: string) => text.trim();

/** A video's choices and texts, to make another video like it. */
export function reused(job: Job, meta: Models): { choices: Choices; texts: Texts } {
  const isLong = !!job.story || !!job.progress || job.isManual;
  const known = { ...firstChoices(), model: job.model || 'seedance-2' };
  const duration = job.duration || 15;
  return {
    choices: {
      ...known,
      duration: heldDuration(meta, modelOf(meta, known), duration),
      resolution: job.resolution || known.resolution,
      aspect: job.aspect || 'auto',
      isLong,
      longDuration: isLong ? Math.min(meta.longMost, Math.max(30, job.duration || 30)) : known.longDuration,
      isManual: job.isManual,
      avatarId: job.avatarId,
      voiceId: job.voiceId,
      speed: job.speed,
      hasCaptions: job.hasCaptions,
    },
    texts: {
      prompt: job.isManual ? job.summary : job.prompt,
      story: job.story,
      clips: Array.from({ length: MAX_SEGMENTS }, (_, at) => job.clips[at] ?? ''),
      voiceStyle: job.voiceStyle,
    },
  };
}
