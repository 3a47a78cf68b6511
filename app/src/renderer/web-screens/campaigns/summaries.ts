// Short descriptions of a campaign, for the preview beside its fields and for the final review.
import { asList, asRecord, asText } from '../../screens/host/index.ts';
import { joined } from '../../words/figures.ts';
import { isolate } from '../../words/isolate.ts';
import { IN_WORDS } from '../../words/relative-time.ts';
import { emailSenderName, type EmailSender } from '../messages/email-senders.ts';
import { departureOf } from '../messages/departure-times.ts';
import type { MessageForm } from '../messages/message-form.ts';
import { formatInZone } from '../messages/send-times.ts';
import type { Speech } from '../runtime/index.ts';
import { campaignSavePayload, type CampaignForm } from './campaign-form.ts';

type Says = Pick<Speech, 'say'>;

export function audienceSourceSummary(
  { audience_scope, list_ids }: CampaignForm,
  lists: { id: string; name: string }[],
  { say }: Says,
): string {
  if (audience_scope === 'all') return say('All contacts');
  const chosen = new Set(list_ids);
  return joined(...lists.filter(({ id }) => chosen.has(id)).map(({ name }) => name));
}

export function audienceFilterSummary({ filters }: CampaignForm, { say }: Says): string {
  const tags = (key: string, sentence: (tags: string) => string) => {
    const chosen = asList(filters[key]).map(asText);
    return chosen.length ? sentence(chosen.join(', ')) : '';
  };
  return joined(
    filters.engagement ? say('Includes a message activity condition') : '',
    asList(filters.field_numeric).length ? say('Includes numeric field conditions') : '',
    tags('tags_any', (all) => say('Any tag: {0}', [all])),
    tags('tags_all', (all) => say('All tags: {0}', [all])),
    tags('tags_none', (all) => say('Exclude tags: {0}', [all])),
    asText(filters.search),
    ...Object.entries(asRecord(filters.field_equals)).map(([field, value]) => `${field}: ${String(value)}`),
  );
}

/** The sender of an email or SMS, as it is sent to the platform. Not for WhatsApp, where several numbers may send. */
export function senderSummary(form: CampaignForm, senders: EmailSender[], speech: Says): string {
  const { app_id, sms_options }: MessageForm = campaignSavePayload(form);
  if (form.channel === 'sms') return isolate(sms_options?.from_number ?? '');
  const sender = senders.find((one) => one.app_id === app_id);
  return sender ? emailSenderName(sender, speech) : '';
}

export const zoneName = (zone: string) => zone.replaceAll('_', ' ');

/**
 * Tells when the first and the last message go out, one line each, from the times in the request to the platform. Once
 * the campaign is confirmed, only the first message is named, and only if it hasn't gone out yet.
 */
export function leavingSummary(
  form: CampaignForm,
  { say, lang }: Pick<Speech, 'say' | 'lang'>,
  { isSent = false } = {},
): string {
  const record = campaignSavePayload(form);
  const now = Date.now();
  const leaving = departureOf(record, now);
  if (!leaving) return isSent ? '' : say('Date not set');
  const { first, last, missed } = leaving;
  const zone = record.send_window_timezone;
  const time = (at: number) =>
    joined(formatInZone(new Date(at).toISOString(), zone, lang, IN_WORDS), zoneName(zone));
  if (isSent) return first > now ? say('First message: {0}', [time(first)]) : '';
  return [
    first > now ? say('First message: {0}', [time(first)]) : say('First message: right after you confirm'),
    last > first && say('Last message: {0}', [time(last)]),
    missed.length > 0 && say('A time that you chose has passed. What was planned for it leaves at once.'),
  ]
    .filter(Boolean)
    .join('\n');
}
