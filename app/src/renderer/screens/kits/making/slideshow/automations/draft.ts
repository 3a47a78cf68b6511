// The automation in the form: its first values, what it still lacks, and the request that is sent for it.
import { localTimeZone } from '../../../../../../shared/zoned-time.ts';
import type { HistoryItem } from '../records.ts';
import { t, type WordKeyOf } from '../words.ts';
import { configurationOf, defaultConfiguration, varies } from './configuration.ts';
import { readPublishOptions, type Automation, type Readiness } from './records.ts';
import type { AutomationRequest } from './routes.ts';
import { intervalOf, minutesOf, type Unit } from './schedule.ts';

export type Draft = ReturnType<typeof newDraft>;

export const newDraft = (language: string) => ({
  /** The id of the edited automation; empty for a new one. */
  id: '',
  configuration: defaultConfiguration(language),
  name: t('cr_gr_au_default_name'),
  every: 1,
  unit: 'days' as Unit,
  startsNow: false,
  /** The verified phone that approves the runs; empty if `otherPhone` does. */
  verifiedPhone: '',
  otherPhone: '',
  destinations: [] as string[],
  /** Whether an account was proposed already. This happens only once, since the owner may want no account. */
  isProposed: false,
  publish: readPublishOptions(),
  timezone: localTimeZone(),
  note: '',
  /** The texts of the saved notes by id, with the owner's unsaved changes. The `note` above is a new one. */
  notes: new Map<string, string>(),
});

/**
 * The draft for editing an automation. An automation of the older kind has no `configuration`: the draft then has the
 * settings of `source`, the slideshow from which the automation was made.
 */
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

export type Fields = Record<string, unknown>;

/**
 * The draft as the fields that `openCopy` stores on the disk while the owner's changes are unsaved. The draft's id is
 * missing, since it is the key of the stored fields.
 * The settings are separate fields because a save merges the owner's changes with those of others field by field.
 */
export function fieldsOf({ id: _, notes, configuration, publish, ...draft }: Draft): Fields {
  const { fixed, choices, reference_blocks, ...made } = configuration;
  const { sleep_mode, ...published } = publish;
  const within = (part: string, of: object) =>
    Object.fromEntries(Object.entries(of).map(([key, value]) => [`${part}/${key}`, value]));
  return structuredClone({
    ...{ ...draft, made, reference_blocks, published, sleep_mode },
    ...{ ...within('fixed', fixed), ...within('choices', choices) },
    ...within('notes', Object.fromEntries(notes)),
  });
}

export function draftIn(fields: Fields, id: string): Draft {
  const { made, reference_blocks, published, sleep_mode, ...others } = structuredClone(fields);
  const all = Object.entries(others);
  const within = (part: string) =>
    Object.fromEntries(
      all.flatMap(([key, value]) =>
        key.startsWith(`${part}/`) ? [[key.slice(part.length + 1), value]] : [],
      ),
    );
  return {
    ...Object.fromEntries(all.filter(([key]) => !key.includes('/'))),
    id,
    notes: new Map(Object.entries(within('notes'))),
    configuration: {
      ...(made as object),
      ...{ fixed: within('fixed'), choices: within('choices'), reference_blocks },
    },
    publish: { ...(published as object), sleep_mode },
  } as Draft;
}

const CARDS: Record<string, WordKeyOf> = {
  ...{ every: 'cr_gr_au_s2', unit: 'cr_gr_au_s2', startsNow: 'cr_gr_au_s2' },
  ...{ verifiedPhone: 'cr_gr_au_s3', otherPhone: 'cr_gr_au_s3' },
  ...{ destinations: 'cr_gr_au_s4', published: 'cr_gr_au_s4' },
  ...{ sleep_mode: 'cr_gr_au_s5', timezone: 'cr_gr_au_timezone', name: 'cr_gr_au_name' },
};
/** The title of the form's section that contains a field. */
export const cardOf = (field: string) => t(CARDS[field] ?? 'cr_gr_au_s1');

/** The settings and the new note as text, to find unsaved work. Changes to saved notes are looked for separately. */
export const writtenIn = (draft: Draft) => JSON.stringify([requestOf(draft), draft.note]);

/** The part of `writtenIn` that is replaced by loading a slideshow's settings. */
export const settingsIn = ({ configuration, note }: Draft) => JSON.stringify([configuration, note]);

export const phoneOf = ({ verifiedPhone, otherPhone }: Draft) => verifiedPhone || otherPhone.trim();

/** The first reason why the draft can't be saved yet. */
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
