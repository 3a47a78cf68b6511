// The automation that is being written: how it begins, what it still lacks, and what is sent of it.
import { localTimeZone } from '../../../../../../shared/zoned-time.ts';
import type { HistoryItem } from '../records.ts';
import { t, type WordKeyOf } from '../words.ts';
import { configurationOf, defaultConfiguration, varies } from './configuration.ts';
import { readPublishOptions, type Automation, type Readiness } from './records.ts';
import type { AutomationRequest } from './routes.ts';
import { intervalOf, minutesOf, type Unit } from './schedule.ts';

export type Draft = ReturnType<typeof newDraft>;

export const newDraft = (language: string) => ({
  /** Of the automation that is edited; empty for a new one. */
  id: '',
  configuration: defaultConfiguration(language),
  name: t('cr_gr_au_default_name'),
  every: 1,
  unit: 'days' as Unit,
  startsNow: false,
  /** Who approves; empty while it is the other phone, as typed. */
  verifiedPhone: '',
  otherPhone: '',
  destinations: [] as string[],
  /** One was proposed: from then on none is a choice too. */
  isProposed: false,
  publish: readPublishOptions(),
  timezone: localTimeZone(),
  note: '',
  /** What the owner has made of the notes that are there, by their ids. */
  notes: new Map<string, string>(),
});

/** Of one that is saved. `source` is the slideshow that an older one was made from. */
export function draftOf(
  item: Automation,
  source: Pick<HistoryItem, 'goal' | 'saved'> | undefined,
  verifiedPhones: readonly string[],
  language: string,
): Draft {
  const isVerified = verifiedPhones.includes(item.phone);
  return {
    id: item.id,
    configuration: item.configuration
      ? structuredClone(item.configuration)
      : configurationOf(source ?? { goal: '', saved: {} }, language),
    name: item.name,
    ...intervalOf(item.minutes),
    startsNow: false,
    verifiedPhone: isVerified ? item.phone : '',
    otherPhone: isVerified ? '' : item.phone,
    destinations: [...item.destinations],
    isProposed: true,
    publish: structuredClone(item.publish),
    timezone: item.timezone || localTimeZone(),
    note: '',
    notes: new Map(item.notes.map(({ id, text }) => [id, text])),
  };
}

/** What took the owner's time. Notes that are there are saved one by one. */
export const writtenIn = (draft: Draft) => JSON.stringify([requestOf(draft), draft.note]);

/** Of that, what the settings of a slideshow would replace. */
export const settingsIn = ({ configuration, note }: Draft) => JSON.stringify([configuration, note]);

export const phoneOf = ({ verifiedPhone, otherPhone }: Draft) => verifiedPhone || otherPhone.trim();

/** What keeps it from being saved, the first thing first. */
export function whatIsMissing(draft: Draft, readiness: Readiness | undefined): WordKeyOf | undefined {
  const { configuration, destinations } = draft;
  if (!configuration.fixed.goal.trim()) return 'cr_gr_au_need_goal';
  if (!varies(configuration)) return 'cr_gr_au_need_mix';
  if (!phoneOf(draft)) return 'cr_gr_au_need_phone';
  if (!readiness?.canSend) return 'cr_gr_au_sender_missing';
  if (!readiness.template.isReady) return 'cr_gr_au_need_template';
  if (!destinations.length) return 'cr_gr_au_pick_account';
  const isUsable = (id: string) => readiness.accounts.some((one) => one.id === id && one.isUsable);
  return destinations.every(isUsable) ? undefined : 'cr_gr_au_need_reconnect';
}

export const requestOf = (draft: Draft): AutomationRequest => ({
  name: draft.name,
  source_mode: 'form_mix',
  source_ids: [],
  configuration: draft.configuration,
  interval_minutes: minutesOf(draft.every, draft.unit),
  timezone: draft.timezone,
  approval_phone: phoneOf(draft),
  start_now: draft.startsNow,
  destination_ids: draft.destinations,
  publish_options: draft.publish,
});
