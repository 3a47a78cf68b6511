// The form of a campaign, with the platform's field names, and the request that is made from it.
import { fromLocalInput, toLocalInput, zoneOrUtc } from '../../../shared/zoned-time.ts';
import { asList, asRecord, asText, textList } from '../../screens/host/index.ts';
import { selectedSenderIds } from '../messages/message-form.ts';
import {
  sequencePayload,
  type ScheduleForm,
  type SendTimes,
  type SequenceStep,
} from '../messages/send-schedule.ts';
import { localTimeZone, toZonedInputValue } from '../messages/send-times.ts';
import type { Speech } from '../runtime/index.ts';

export interface CampaignStep extends SequenceStep {
  /** The unit in which the owner typed the interval: 1, 60 or 1440 minutes. Only the draft has this field. */
  offset_unit?: number;
}

export type ReplyMode = 'inbox' | 'agent' | 'workflow';

export type CampaignForm = Omit<ScheduleForm, 'sequence_steps'> & SendTimes & CampaignFields;

interface CampaignFields {
  /** The id of the campaign that the form was filled from: an earlier one, or one that still waits for its time. */
  id?: string;
  updated_at?: string;
  name: string;
  /** Empty until the owner chooses one. */
  channel: string;
  audience_scope: 'lists' | 'all';
  list_ids: string[];
  /** Conditions for recipients, besides their contact lists. Keys that the app doesn't know are sent back unchanged. */
  filters: Record<string, unknown>;
  reply_mode: ReplyMode;
  reply_agent_id: string;
  reply_workflow_id: string;
  /** A workflow for replies that isn't approved yet. */
  reply_flow_draft?: unknown;
  sequence_steps?: CampaignStep[];
  transport_mode: string;
  batch_size: number;
}

export const isWhatsApp = ({ channel }: Pick<CampaignForm, 'channel'>) => channel === 'whatsapp_template';

export const newStep = (): CampaignStep => ({
  timing: 'absolute',
  send_at: '',
  offset_minutes: 60,
  content: {},
});

const known = (seed: Record<string, unknown>) =>
  Object.fromEntries(Object.entries(seed).filter(([, value]) => value !== undefined && value !== null));

interface Beginning {
  speech: Pick<Speech, 'say' | 'lang'>;
  /** Whether the given record is a planned send that is to be changed. */
  isEditing?: boolean;
}

/** The form's first content: for a new campaign, a new one modelled on another, or a planned send that is changed. */
export function campaignFormDefaults(
  channel: string,
  given: Record<string, unknown>,
  { speech: { say, lang }, isEditing = false }: Beginning,
): CampaignForm {
  const seed = known(given);
  const { list_id, list_ids, ...filters } = asRecord(seed.filters);
  const lists = textList(seed.list_id ? [seed.list_id] : (list_ids ?? [list_id]));
  const zone = asText(seed.send_window_timezone) || localTimeZone();
  const start = asText(seed.send_window_start_at);
  const end = asText(seed.send_window_end_at);
  const inZone = (time: string) => time && toZonedInputValue(time, zone);
  return {
    ...{ app_id: '', email_options: { language: lang, preheader: '' }, sms_options: {} },
    ...{ subject: '', body_html: '', body_text: '' },
    ...{ template_name: '', template_language: lang === 'he' ? 'he' : 'en', template_params: [] },
    ...{ header_media_url: '', reply_agent_id: '', reply_workflow_id: '' },
    ...{ send_strategy: 'scheduled', transport_mode: 'single', batch_size: 1 },
    ...seed,
    name: asText(seed.name) || say('New campaign'),
    channel: ['email', 'sms'].includes(channel) ? channel : 'whatsapp_template',
    filters,
    list_ids: lists,
    audience_scope: lists.length || (!isEditing && !seed.id) ? 'lists' : 'all',
    reply_mode: (asText(seed.reply_mode) || 'inbox') as ReplyMode,
    sender_phone_number_ids: selectedSenderIds(seed),
    send_window_timezone: zone,
    send_window_start_at: isEditing ? inZone(start) : seed.id ? '' : start,
    send_window_end_at: isEditing ? inZone(end) : '',
  };
}

/** The form of a stored draft, which an agent may have written. Keeps all fields; a missing channel stays missing. */
export function draftForm(given: unknown, speech: Beginning['speech']): CampaignForm {
  const draft = known(asRecord(given));
  const channel = asText(draft.channel);
  const form = { ...campaignFormDefaults(channel, {}, { speech }), ...draft, channel } as CampaignForm;
  return {
    ...form,
    name: asText(form.name),
    list_ids: textList(form.list_ids),
    filters: asRecord(form.filters),
    ...(form.sequence_steps && {
      sequence_steps: asList(form.sequence_steps).map((step) => ({ ...newStep(), ...asRecord(step) })),
    }),
  };
}

/** The filters by which the platform counts the recipients, and later chooses them. */
export function campaignAudienceFilters({ filters, list_ids, audience_scope, channel }: CampaignForm) {
  const { list_id: _, list_ids: __, ...conditions } = filters;
  return {
    ...conditions,
    status: 'active',
    channel,
    ...(audience_scope === 'lists' && { list_ids }),
  };
}

const SENT = [
  ...(['name', 'app_id', 'email_options', 'sms_options', 'subject', 'body_html', 'body_text'] as const),
  ...(['template_name', 'template_language', 'template_params', 'header_media_url'] as const),
  ...(['sender_phone_number_ids', 'reply_mode', 'reply_agent_id', 'reply_workflow_id'] as const),
  ...(['transport_mode', 'batch_size'] as const),
] as const;

/**
 * The times that the chosen `send_strategy` needs; all other times are emptied. "spread" distributes the messages over
 * some hours, "window" between two times. The platform begins a "spread" as soon as it's confirmed, so a spread with a
 * later start is sent as a "window" of the same length.
 */
function scheduleSent(form: CampaignForm): { [Key in keyof Required<SendTimes>]: SendTimes[Key] } {
  const { send_strategy, send_window_start_at, send_window_end_at, send_window_timezone, spread_hours } =
    form;
  const own = { send_strategy, send_window_start_at, send_window_end_at, send_window_timezone, spread_hours };
  if (send_strategy === 'scheduled') return { ...own, send_window_end_at: '' };
  if (!['spread', 'window'].includes(send_strategy))
    return { ...own, send_window_start_at: '', send_window_end_at: '' };
  const zone = zoneOrUtc(send_window_timezone);
  const from = fromLocalInput(send_window_start_at, zone);
  if (send_strategy === 'window' || send_window_end_at || !from || !spread_hours) return own;
  const end = toLocalInput(from.getTime() + Number(spread_hours) * 3_600_000, zone);
  return { ...own, send_strategy: 'window', send_window_end_at: end };
}

export const campaignSavePayload = (form: CampaignForm) => ({
  ...Object.fromEntries(SENT.map((key) => [key, form[key]])),
  ...scheduleSent(form),
  list_id: '',
  filters: campaignAudienceFilters(form),
  sender_phone_number_id: selectedSenderIds(form)[0] ?? '',
  sender_waba_id: '',
  ...sequencePayload(form),
});

/** JSON with sorted keys, because the platform may return the fields of a record in another order. */
export const sameText = (value: unknown): string =>
  JSON.stringify(value, (_, part: unknown) =>
    part && typeof part === 'object' && !Array.isArray(part)
      ? Object.fromEntries(Object.entries(part).sort(([one], [other]) => (one < other ? -1 : 1)))
      : part,
  );

/** Whether the platform's record of a planned send has the same content as this form. */
export function isSaved(record: Record<string, unknown>, form: CampaignForm): boolean {
  const speech = { say: String, lang: '' }; // only default texts need this, and a saved record has texts of its own
  const now = campaignFormDefaults(form.channel, record, { speech, isEditing: true });
  return sameText(campaignSavePayload(now)) === sameText(campaignSavePayload(form));
}
