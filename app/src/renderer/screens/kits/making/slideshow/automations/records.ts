// Automations and their runs, as the platform describes them.
import { asList, asNumber, asRecord, asText, listIn, texts } from '../../../../host/index.ts';
import type { WordKeyOf } from '../words.ts';
import { readConfiguration, type Configuration } from './configuration.ts';

type Tone = '' | 'accent' | 'ok' | 'warn' | 'bad';

export interface Account {
  id: string;
  name: string;
  platform: string;
  isUsable: boolean;
}

/** What must be in place before an automation can run. */
export interface Readiness {
  canSend: boolean;
  /** The verified phone numbers, digits only. */
  verifiedPhones: string[];
  template: { isReady: boolean; status: string; error: string; name: string; language: string };
  accounts: Account[];
}

const digitsOf = (phone: unknown) => asText(phone).replace(/\D/g, '');

export function readReadiness(answer: unknown): Readiness {
  const { whatsapp, template, zernio } = asRecord(answer);
  const { ready, verified_recipients } = asRecord(whatsapp);
  const told = asRecord(template);
  return {
    canSend: ready === true,
    verifiedPhones: [...new Set(asList(verified_recipients).map(digitsOf).filter(Boolean))],
    template: {
      isReady: told.ready === true,
      status: asText(told.status).toUpperCase(),
      error: asText(told.error),
      name: asText(told.name) || 'video_slideshow_approval',
      language: asText(told.language) || 'he',
    },
    accounts: listIn(zernio, 'accounts').map((entry) => {
      const { account_id, display_name, username, platform, status } = asRecord(entry);
      const id = asText(account_id);
      return {
        id,
        name: asText(display_name) || asText(username) || id,
        platform: asText(platform),
        isUsable: !status || status === 'connected',
      };
    }),
  };
}

/**
 * The hours in which nobody is asked for approval; the platform's "sleep mode". By `action`, a run in these hours is
 * published without approval or skipped, and `Run.quiet` tells which. `form-view.ts` edits the hours, `saved-view.ts`
 * sums them up.
 */
export interface QuietHours {
  enabled: boolean;
  start_time: string;
  end_time: string;
  action: string;
}

export const USUAL_QUIET_HOURS: QuietHours = {
  enabled: false,
  start_time: '23:00',
  end_time: '07:00',
  action: 'skip',
};

/**
 * The options are sent back as they were read, including fields that aren't listed here. An option with controls
 * of its own, such as the quiet hours, needs its own field in `fieldsOf` and `draftIn` of `draft.ts`, and a row in the
 * `CARDS` of that file.
 */
export interface PublishOptions {
  auto_add_music: boolean;
  brand_organic_toggle: boolean;
  sleep_mode: QuietHours;
}

export function readPublishOptions(saved?: unknown): PublishOptions {
  const { sleep_mode, ...rest } = asRecord(saved);
  return {
    auto_add_music: true,
    brand_organic_toggle: true,
    ...rest,
    sleep_mode: { ...USUAL_QUIET_HOURS, ...asRecord(sleep_mode) },
  };
}

export interface Note {
  id: string;
  text: string;
}
export const readNote = (entry: unknown): Note => {
  const { id, text } = asRecord(entry);
  return { id: asText(id), text: asText(text) };
};

export interface Automation {
  id: string;
  name: string;
  isActive: boolean;
  /** What the automation makes. Missing in automations of the older kind, which were made from past slideshows. */
  configuration?: Configuration;
  sourceId: string;
  minutes: number;
  timezone: string;
  phone: string;
  destinations: string[];
  publish: PublishOptions;
  /** The owner's notes, which every new slideshow follows, oldest first. */
  notes: Note[];
  noteCount: number;
  runCount: number;
  runsByStatus: Record<string, unknown>;
  /** The latest runs, newest first. The platform lists only a few of them here. */
  recentRuns: Run[];
  nextRun: string;
  lastError: string;
}

export function readAutomation(entry: unknown): Automation {
  const told = asRecord(entry);
  const configuration = asRecord(told.configuration);
  const notes = asList(told.feedback).map(readNote);
  return {
    ...texts(told, 'id', 'name', 'timezone'),
    isActive: told.status === 'active',
    configuration:
      told.source_mode === 'form_mix' && configuration.fixed ? readConfiguration(configuration) : undefined,
    sourceId: asText(asList(told.source_ids)[0]),
    minutes: asNumber(told.interval_minutes),
    phone: digitsOf(told.approval_phone),
    destinations: asList(told.destination_ids).map(asText),
    publish: readPublishOptions(told.publish_options),
    notes,
    noteCount: asNumber(told.feedback_count) || notes.length,
    runCount: asNumber(told.run_count),
    runsByStatus: asRecord(told.run_status_counts),
    recentRuns: asList(told.runs).map(readRun),
    nextRun: asText(told.next_run_at),
    lastError: asText(told.last_error),
  };
}

export interface Target {
  name: string;
  platform: string;
  outcome: 'failed' | 'published' | 'open';
  status: string;
  error: string;
  url: string;
}

export interface Run {
  id: string;
  status: string;
  createdAt: string;
  error: string;
  previewUrl: string;
  postUrl: string;
  slideshowId: string;
  title: string;
  slides: number;
  visualStyle: string;
  targets: Target[];
  /** Only set if the run fell into the quiet hours. `isPublished`: it was published without approval, not skipped. */
  quiet?: { isPublished: boolean; timezone: string };
}

export function readRun(entry: unknown): Run {
  const told = asRecord(entry);
  const result = asRecord(told.result);
  const quiet = asRecord(result.sleep_mode);
  const { selected } = asRecord(result.configuration_mix);
  return {
    ...texts(told, 'id', 'status', 'error'),
    createdAt: asText(told.created_at),
    previewUrl: asText(told.preview_url),
    postUrl: asText(told.platform_post_url),
    slideshowId: asText(told.generated_history_id),
    title: asText(result.concept) || asText(result.caption_hook),
    slides: asNumber(result.slide_count),
    visualStyle: asText(asRecord(selected).visual_style),
    targets: asList(result.publish_targets).map(readTarget),
    quiet:
      quiet.active === true
        ? { isPublished: quiet.action === 'auto_publish', timezone: asText(quiet.timezone) }
        : undefined,
  };
}

const LOST = ['failed', 'error', 'cancelled', 'canceled', 'rejected'];

function readTarget(entry: unknown): Target {
  const told = asRecord(entry);
  const state = asText(told.publication_state) || asText(told.status);
  const error = asText(told.error);
  return {
    name: asText(told.display_name) || asText(told.account_id),
    platform: asText(told.platform),
    outcome: LOST.includes(state) || error ? 'failed' : state === 'published' ? 'published' : 'open',
    status: asText(told.status),
    error,
    url: asText(told.platform_post_url),
  };
}

const RUN_TONES: Record<string, Tone> = {
  queued: '',
  generating: 'accent',
  approval_sending: 'accent',
  awaiting_approval: 'warn',
  awaiting_feedback: 'warn',
  changes_requested: 'accent',
  approved: 'ok',
  publishing: 'ok',
  publish_retry: 'warn',
  publish_pending: 'warn',
  published: 'ok',
  publish_partial: 'warn',
  rejected: 'bad',
  expired: '',
  failed: 'bad',
  publish_failed: 'bad',
  sleep_skipped: '',
};

/** The word for a run's status, and its colour (`tone`). An unknown status is shown as the platform sends it. */
export function runStatus(status: string): { word?: WordKeyOf; tone: Tone } {
  if (!status) return { word: 'cr_gr_au_st_unknown', tone: '' };
  const tone = Object.hasOwn(RUN_TONES, status) ? RUN_TONES[status] : undefined;
  return tone === undefined ? { tone: '' } : { word: `cr_gr_au_st_${status}` as WordKeyOf, tone };
}

const OUTCOMES: [WordKeyOf, Tone, string[]][] = [
  ['cr_gr_au_c_published', 'ok', ['published', 'publish_partial']],
  ['cr_gr_au_c_approved', 'ok', ['approved', 'publishing', 'publish_retry', 'publish_pending']],
  ['cr_gr_au_c_rejected', 'bad', ['rejected']],
  ['cr_gr_au_c_no_reply', '', ['expired']],
  ['cr_gr_au_c_waiting', 'warn', ['approval_sending', 'awaiting_approval', 'awaiting_feedback']],
  ['cr_gr_au_c_changes', 'accent', ['changes_requested']],
  ['cr_gr_au_c_failed', 'bad', ['failed', 'publish_failed']],
  ['cr_gr_au_c_sleep', '', ['sleep_skipped']],
];

/** How many runs ended in which way, without the zeros. */
export const outcomesOf = ({ runsByStatus }: Pick<Automation, 'runsByStatus'>) =>
  OUTCOMES.map(([word, tone, statuses]) => ({
    word,
    tone,
    count: statuses.reduce((sum, status) => sum + asNumber(runsByStatus[status]), 0),
  })).filter(({ count }) => count > 0);
