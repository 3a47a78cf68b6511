// Campaigns composed by the owner: drafts with revisions, publishing or changing them, and test messages.
import { randomUUID } from 'node:crypto';
import { fromLocalInput } from '../../../app/src/shared/zoned-time.ts';
import { asText, Refusal, type Call } from '../../server/routes.ts';
import { matching } from '../contact-queries.ts';
import { found, joinContact } from '../contact-store.ts';
import { addEvent, SECOND, type Audience } from '../records.ts';
import type { Campaign, Channel, Draft } from './records.ts';

const CHANGED = 'This draft was changed elsewhere';
const PUBLISHED = 'This draft has already been published';

export function saveDraft({ sends }: Audience, { ids, body }: Call) {
  const id = ids.draft ?? '';
  if (!/^acd_[0-9a-f]{32}$/.test(id)) throw new Refusal(422, 'This is no id of a draft');
  if (sends.published.has(id)) throw new Refusal(409, PUBLISHED);
  const known = sends.drafts.find((one) => one.id === id);
  if ((known?.revision ?? 0) !== body.expected_revision) throw new Refusal(409, CHANGED);
  const draft: Draft = {
    id,
    revision: (known?.revision ?? 0) + 1,
    form: body.form as Draft['form'],
    updated: Date.now(),
    folder_id: known?.folder_id ?? '',
  };
  sends.drafts = [draft, ...sends.drafts.filter((one) => one !== known)];
  return { draft: { id, revision: draft.revision } };
}

const texts = (value: unknown) => (Array.isArray(value) ? value.map(asText) : []);

const stampIn = (body: Record<string, unknown>, key: string) => {
  const instant = fromLocalInput(asText(body[key]), asText(body.send_window_timezone) || 'UTC');
  return instant ? instant.getTime() : 0;
};

/**
 * Makes a campaign from a request: the fields that the list of campaigns and the reports need, and the whole request as
 * it was sent.
 */
function campaignOf(audience: Audience, channel: Channel, body: Record<string, unknown>): Campaign {
  const filters = Object(body.filters) as Campaign['filters'];
  const lists = texts(filters.list_ids).map((id) => found(audience.lists, id).name);
  const senders = texts(body.sender_phone_number_ids);
  return {
    ...{
      id: `campaign-${randomUUID()}`,
      channel,
      filters,
      status: 'queued',
      started: 0,
      updated: Date.now(),
    },
    name: asText(body.name),
    waiting: matching(audience, filters).map(({ id }) => id),
    list_name: lists.join(' · '),
    subject: channel === 'email' ? asText(body.subject) : '',
    body_text: asText(body.body_text),
    template_name: channel === 'whatsapp_template' ? asText(body.template_name) : '',
    send_strategy: asText(body.send_strategy) as Campaign['send_strategy'],
    starts: stampIn(body, 'send_window_start_at'),
    ends: stampIn(body, 'send_window_end_at'),
    zone: asText(body.send_window_timezone) || 'UTC',
    ...{ folder_id: '', last_error: '', keepsCopies: true },
    sender_phone_number_id: senders[0] ?? '',
    fields: body,
  };
}

function check({ sends }: Audience, channel: string, body: Record<string, unknown>, accounts: string[]) {
  if (!asText(body.name).trim()) throw new Refusal(422, 'A name is required');
  if (channel === 'email' && !sends.mailSenders.some(({ app_id, ready }) => app_id === body.app_id && ready))
    throw new Refusal(422, 'This email sender isn’t ready to send yet');
  if (channel !== 'whatsapp_template') return;
  if (!accounts.length) throw new Refusal(422, 'Choose a sender');
  const isApproved = (account: string) =>
    sends.official.some(
      (one) =>
        one.waba_id === account &&
        one.status === 'APPROVED' &&
        one.name === body.template_name &&
        one.language === body.template_language,
    );
  if (!accounts.every(isApproved))
    throw new Refusal(422, 'This message isn’t approved in every selected WhatsApp account');
}

export function start(campaign: Campaign, at = Date.now()) {
  Object.assign(campaign, { status: 'sending', started: at, updated: at, last_error: '' });
}

/** Turns a draft into one campaign, or into one for each send of a sequence. */
export function publish(audience: Audience, { body }: Call, channel: Channel, accounts: string[]) {
  const { sends } = audience;
  const { draft_id, draft_revision, ...fields } = body;
  const id = asText(draft_id);
  if (sends.published.has(id)) throw new Refusal(409, PUBLISHED);
  if (found(sends.drafts, id).revision !== draft_revision) throw new Refusal(409, CHANGED);
  check(audience, channel, fields, accounts);
  const made =
    fields.send_strategy === 'sequence'
      ? seriesOf(audience, channel, fields)
      : [campaignOf(audience, channel, fields)];
  for (const one of made) {
    if (one.send_strategy === 'spread') one.ends = Date.now() + Number(fields.spread_hours) * 3600 * SECOND;
    if (['immediate', 'spread'].includes(one.send_strategy)) start(one);
  }
  sends.published.add(id);
  sends.drafts = sends.drafts.filter((one) => one.id !== id);
  sends.campaigns.unshift(...made);
  return { campaign: { id: made[0]!.id, name: made[0]!.name, status: made[0]!.status } };
}

function seriesOf(audience: Audience, channel: Channel, body: Record<string, unknown>): Campaign[] {
  const zone = asText(body.send_window_timezone) || 'UTC';
  const { reference_at, sequence_steps, ...main } = body;
  const reference = fromLocalInput(asText(reference_at), zone)?.getTime() ?? 0;
  return (sequence_steps as Record<string, unknown>[]).map((step, at) => {
    const isRelative = step.timing === 'relative';
    const offset = Number(step.offset_minutes);
    const starts = isRelative
      ? reference + offset * 60 * SECOND
      : (fromLocalInput(asText(step.send_at), zone)?.getTime() ?? 0);
    const name = asText(step.name) || `${asText(body.name)} · ${at + 1}`;
    const own = { ...main, ...Object(step.content), name, send_strategy: 'scheduled' };
    return {
      ...campaignOf(audience, channel, own),
      starts,
      schedule: {
        series_name: asText(body.name),
        step_number: at + 1,
        ...(isRelative && { offset_minutes: offset }),
      },
    };
  });
}

/**
 * Replaces the message, the recipients and the time of a planned campaign. If it is one of a sequence, it stays part of
 * that.
 */
export function rewrite(audience: Audience, campaign: Campaign, { body }: Call, accounts: string[]) {
  const { expected_updated_at: _, ...fields } = body;
  check(audience, campaign.channel, fields, accounts);
  const { name, waiting, list_name, filters, ...next } = campaignOf(audience, campaign.channel, fields);
  const { subject, body_text, template_name, send_strategy, starts, ends, zone } = next;
  Object.assign(campaign, { name, waiting, list_name, filters, subject, body_text, template_name });
  Object.assign(campaign, { send_strategy, starts, ends, zone, fields, updated: Date.now() });
  campaign.sender_phone_number_id = next.sender_phone_number_id;
}

/** The fields of a composed campaign. The bakery's ready-made campaigns lack some, so usual values are added. */
export const composedFields = (campaign: Campaign): Record<string, unknown> => ({
  sender_phone_number_ids: campaign.channel === 'whatsapp_template' ? [campaign.sender_phone_number_id] : [],
  template_language: 'en',
  template_params: ['{{first_name}}'],
  body_html: campaign.channel === 'email' ? `<p>${campaign.body_text || campaign.subject}</p>` : '',
  ...(campaign.channel === 'sms' && {
    sms_options: { connection_id: 'sms-bakery', from_number: '+15554010000' },
  }),
  ...(campaign.channel === 'email' && { app_id: 'app-orders' }),
  ...campaign.fields,
});

/** Messages to this number fail because they can't be paid for. */
const UNPAID_NUMBER = '+15550199';

/** Sends a campaign to a single recipient. A repeated request sends nothing more. */
export function sendTest(audience: Audience, { body }: Call, account: string): Campaign {
  const { sends } = audience;
  const request = asText(body.request_id);
  const known = sends.campaigns.find((one) => one.fields?.request_id === request);
  if (known) return known;
  const phone = asText(body.phone).replace(/[^+\d]/g, '');
  if (!/^\+\d{8,15}$/.test(phone)) throw new Refusal(422, 'Enter the number with its country code');
  const sender = asText(body.sender_phone_number_id);
  const fields = { ...body, name: `Test: ${asText(body.template_name)}`, sender_phone_number_ids: [sender] };
  check(audience, 'whatsapp_template', fields, [account]);
  const contact = joinContact(audience, { full_name: asText(body.first_name), email: '', phone }, 'manual');
  const campaign: Campaign = {
    ...campaignOf(audience, 'whatsapp_template', { ...fields, send_strategy: 'immediate' }),
    ...{ status: 'sent', waiting: [], started: Date.now() },
  };
  const now = Date.now();
  const about = {
    ...{ title: campaign.name, channel: campaign.channel, campaign_id: campaign.id, message: randomUUID() },
  };
  addEvent(audience, contact.id, { ...about, kind: 'sent', at: now + SECOND, status: 'sent' });
  addEvent(
    audience,
    contact.id,
    phone === UNPAID_NUMBER
      ? {
          ...{ ...about, kind: 'failed', at: now + 3 * SECOND, status: 'failed', code: '131042' },
          error: 'Business eligibility payment issue (131042)',
        }
      : { ...about, kind: 'delivered', at: now + 4 * SECOND, status: 'delivered' },
  );
  sends.campaigns.unshift(campaign);
  return campaign;
}
