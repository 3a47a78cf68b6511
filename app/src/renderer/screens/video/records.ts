// What the platform answers about videos, as records.
import { asList, asNumber, asRecord, asText, listIn, textList, texts } from '../host/index.ts';

export interface Access {
  allowed: boolean;
  /** Whether an owner without access may ask to join the waiting list. */
  mayJoin: boolean;
  hasAsked: boolean;
  isAdmin: boolean;
  /** Whether the platform has a provider of videos. */
  isConfigured: boolean;
}

export function readAccess(answer: unknown): Access {
  const { allowed, invite_only, reason_code, is_admin, configured, waitlist } = asRecord(answer);
  return {
    allowed: allowed === true,
    mayJoin: invite_only === true && reason_code !== 'video_studio_disabled',
    hasAsked: ['waiting', 'revoked'].includes(asText(asRecord(waitlist).status)),
    isAdmin: is_admin === true,
    isConfigured: configured !== false,
  };
}

export interface Model {
  id: string;
  label: string;
  note: string;
  provider: string;
  isSelectable: boolean;
  /** The resolutions to choose from. Undefined if the model offers all. */
  resolutions?: string[];
  resolutionDefault: string;
  /** The only lengths that the model makes. Undefined if it makes any length from `least` to `most`. */
  durations?: number[];
  least?: number;
  most?: number;
}

export interface Models {
  models: Model[];
  defaults: { model: string; resolution: string; duration: number };
  /** The price per second in dollars, by model and resolution. */
  pricing: Record<string, unknown>;
  least: number;
  most: number;
  longMost: number;
  longStep: number;
  resolutions: string[];
  aspects: string[];
  lacksKey: { fal: boolean; bfl: boolean };
  hasHeyGen: boolean;
}

const listed = (value: unknown) => (Array.isArray(value) ? textList(value) : undefined);
const optional = (value: unknown) => asNumber(value) || undefined;

/** Reads the models and their limits. Without an answer, returns the defaults. */
export function readModels(answer?: unknown): Models {
  const told = asRecord(answer);
  const defaults = asRecord(told.defaults);
  const [short, long] = [asRecord(told.duration), asRecord(told.long_duration)];
  const models = asList(told.models).flatMap((entry): Model[] => {
    const one = asRecord(entry);
    const durations = asList(one.durations).map(asNumber).filter(Boolean);
    if (!asText(one.id)) return [];
    return [
      {
        ...texts(one, 'id', 'note', 'provider'),
        label: asText(one.label) || asText(one.id),
        isSelectable: one.selectable !== false,
        resolutions: listed(one.resolutions),
        resolutionDefault: asText(one.resolution_default),
        durations: durations.length ? durations : undefined,
        least: optional(one.duration_min),
        most: optional(one.duration_max),
      },
    ];
  });
  const usual = { note: '', provider: '', isSelectable: true, resolutionDefault: '' };
  return {
    models: models.length ? models : [{ ...usual, id: 'seedance-2', label: 'Seedance 2.0' }],
    defaults: {
      model: asText(defaults.model),
      resolution: asText(defaults.resolution),
      duration: asNumber(defaults.duration),
    },
    pricing: asRecord(told.pricing),
    least: asNumber(short.min) || 4,
    most: asNumber(short.max) || 15,
    longMost: asNumber(long.max) || 300,
    longStep: asNumber(long.step) || 15,
    resolutions: listed(told.resolutions) ?? ['480p', '720p', '1080p'],
    aspects: listed(told.aspect_ratios) ?? ['auto', '16:9', '9:16', '1:1', '4:3', '3:4', '21:9'],
    lacksKey: { fal: told.fal_configured === false, bfl: told.bfl_configured === false },
    hasHeyGen: told.heygen_configured !== false,
  };
}

export interface Quote {
  usd: number;
  cents: number;
  duration: number;
  model: string;
  resolution: string;
  segments: number;
}

export function readQuote(answer: unknown): Quote | undefined {
  const { quote } = asRecord(answer);
  if (!quote) return undefined;
  const { charge_usd, charge_cents, duration, model, resolution, segments } = asRecord(quote);
  return {
    usd: asNumber(charge_usd),
    cents: asNumber(charge_cents),
    duration: asNumber(duration),
    model: asText(model),
    resolution: asText(resolution),
    segments: asNumber(segments),
  };
}

export interface Reference {
  url: string;
  type: 'image' | 'audio';
  name: string;
}

export const MOST_PICTURES = 4;

/** The references of a video: at most four pictures and one voice sample, without duplicates. */
export function readReferences(list: unknown): Reference[] {
  const kept: Reference[] = [];
  for (const entry of asList(list)) {
    const { url, type, name } = asRecord(entry);
    const isVoice = type === 'audio';
    const alike = kept.filter((one) => (one.type === 'audio') === isVoice);
    if (typeof url !== 'string' || !url || kept.some((one) => one.url === url)) continue;
    if (alike.length >= (isVoice ? 1 : MOST_PICTURES)) continue;
    const usual = isVoice ? 'voice sample' : 'reference';
    kept.push({ url, type: isVoice ? 'audio' : 'image', name: asText(name) || usual });
  }
  return kept;
}

export interface Credits {
  usd: number;
  spendableCents: number;
  bonusUsd: number;
  bonusEnds: string;
  packs: { cents: number; usd: number }[];
  offers: { id: string; label: string; price: number; bonus: number }[];
}

export function readCredits(answer: unknown): Credits {
  const told = asRecord(answer);
  return {
    usd: asNumber(told.spendable_usd ?? told.balance_usd),
    spendableCents: asNumber(told.spendable_cents ?? told.balance_cents),
    bonusUsd: asNumber(told.bonus_balance_cents) > 0 ? asNumber(told.bonus_balance_usd) : 0,
    bonusEnds: asText(told.bonus_expires_at),
    packs: asList(told.packs).map((entry) => {
      const { amount_cents, amount_usd } = asRecord(entry);
      return { cents: asNumber(amount_cents), usd: asNumber(amount_usd) };
    }),
    offers: asList(told.upgrade_offers).map((entry) => {
      const { plan_id, plan_label, plan_price_usd, bonus_usd } = asRecord(entry);
      return {
        id: asText(plan_id),
        label: asText(plan_label),
        price: asNumber(plan_price_usd),
        bonus: asNumber(bonus_usd),
      };
    }),
  };
}

/** One video, finished or being made. */
export interface Job {
  id: string;
  status: string;
  prompt: string;
  model: string;
  duration: number;
  resolution: string;
  aspect: string;
  videoUrl: string;
  error: string;
  createdAt: string;
  /** Only for a long video: the number of the clip that is being made, counted from 1, and the number of all clips. */
  progress?: { current: number; total: number };
  story: string;
  summary: string;
  isManual: boolean;
  clips: string[];
  voiceStyle: string;
  pictureUrls: string[];
  voiceUrls: string[];
  avatarId: string;
  voiceId: string;
  speed: number;
  hasCaptions: boolean;
  chargedUsd: number;
  costUsd?: number;
  isCostEstimated: boolean;
  usagePoints: number;
  /** The concept of a campaign that the video was made for. */
  conceptId: string;
}

export function readJob(entry: unknown): Job {
  const told = asRecord(entry);
  const progress = told.long_progress ? asRecord(told.long_progress) : undefined;
  const total = asNumber(progress?.n);
  return {
    ...texts(told, 'id', 'status', 'prompt', 'resolution', 'error'),
    model: asText(told.model_id),
    duration: asNumber(told.duration),
    aspect: asText(told.aspect_ratio),
    videoUrl: asText(told.video_url),
    createdAt: asText(told.created_at),
    progress: progress && { current: Math.min(asNumber(progress.cur) + 1, total), total },
    story: asText(told.long_story),
    summary: asText(told.long_summary),
    isManual: told.long_prompt_mode === 'manual',
    clips: asList(told.long_segment_prompts).map(asText),
    voiceStyle: asText(told.voice_style),
    pictureUrls: textList(told.ref_urls),
    voiceUrls: textList(told.audio_urls),
    avatarId: asText(told.heygen_avatar_id),
    voiceId: asText(told.heygen_voice_id),
    speed: asNumber(told.heygen_speed) || 1,
    hasCaptions: told.heygen_caption === true,
    chargedUsd: asNumber(told.charged_usd),
    costUsd: told.cost_usd === undefined || told.cost_usd === null ? undefined : asNumber(told.cost_usd),
    isCostEstimated: told.cost_estimated === true,
    usagePoints: asNumber(told.usage_points),
    conceptId: asText(told.campaign_concept_id),
  };
}

export const readJobs = (answer: unknown) => ({
  jobs: listIn(answer, 'jobs').map(readJob),
  totalUsd: asNumber(asRecord(answer).total_usd),
});

export const isRunning = ({ status }: Job) => status === 'pending' || status === 'processing';
export const isFinished = ({ status, videoUrl }: Job) => status === 'completed' && !!videoUrl;

export interface Choice {
  id: string;
  name: string;
  language: string;
  gender: string;
}

export const readChoices = (answer: unknown, key: 'avatars' | 'voices'): Choice[] =>
  listIn(asRecord(answer)[key], '').map((entry) => texts(entry, 'id', 'name', 'language', 'gender'));

export interface Publisher {
  isConfigured: boolean;
  isConnected: boolean;
  username: string;
  mayPost: boolean;
}

export function readPublisher(answer: unknown): Publisher {
  const { configured, connected, username, can_direct_post } = asRecord(answer);
  return {
    isConfigured: configured !== false,
    isConnected: connected === true,
    username: asText(username).replace(/^@/, ''),
    mayPost: can_direct_post === true,
  };
}

export interface Post {
  status: string;
  scheduledFor: string;
  url: string;
  error: string;
}

/** Reads how the publishing of a video went. Returns undefined if the video was never published. */
export function readPost(answer: unknown): Post | undefined {
  const { post_id, publish_id, status, platform_status, scheduled_for, platform_post_url, error } =
    asRecord(answer);
  if (![post_id, publish_id, status, platform_status].some(asText)) return undefined;
  return {
    status: asText(platform_status) || asText(status),
    scheduledFor: asText(scheduled_for),
    url: asText(platform_post_url),
    error: asText(error),
  };
}
