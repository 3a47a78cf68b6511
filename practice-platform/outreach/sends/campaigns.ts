// Campaigns and planned sends. Each request first sends what has become due.
import { randomUUID } from 'node:crypto';
import { asText, Refusal, timeAt, timeNow, type Call } from '../../server/routes.ts';
import { contactWith, found } from '../contact-store.ts';
import { matching, page, reaches, sorted } from '../contact-queries.ts';
import { addEvent, SECOND, type Audience } from '../records.ts';
import { composedFields, rewrite, start } from './composed.ts';
import { allMessages, countsOf, type SentMessage } from './messages.ts';
import type { Campaign } from './records.ts';

const RUN_TAKES = 5 * SECOND;

/** Sends what is due by now. A campaign takes some seconds, so each call sends only a part of it. */
export function passTime(audience: Audience) {
  const now = Date.now();
  if (!audience.settings.is_enabled) return;
  for (const campaign of audience.sends.campaigns) {
    const { status, starts } = campaign;
    if (status === 'queued' && starts && starts <= now) {
      // includes people who have joined since the campaign was planned
      if (campaign.fields) campaign.waiting = matching(audience, campaign.filters).map(({ id }) => id);
      start(campaign, starts);
    }
    if (campaign.status !== 'sending' || !campaign.started || campaign.experiment?.state === 'running')
      continue;
    // people who have opted out since the campaign started get nothing
    const waiting = (campaign.waiting = stillWaiting(audience, campaign));
    const isOver = now - campaign.started >= RUN_TAKES;
    const due = isOver ? waiting.length : Math.floor(waiting.length * ((now - campaign.started) / RUN_TAKES));
    for (const contact of waiting.splice(0, due)) sendTo(audience, campaign, contact, now);
    if (!isOver) continue;
    campaign.status = 'sent';
    campaign.updated = now;
    report(audience, campaign, now);
  }
}

const stillWaiting = ({ contacts }: Audience, { waiting, channel }: Campaign) =>
  waiting.filter((id) => {
    const contact = contacts.get(id);
    return contact && reaches(contact, channel);
  });

export function sendTo(audience: Audience, campaign: Campaign, contact: string, at: number) {
  const { id: campaign_id, name: title, channel } = campaign;
  const about = { title, channel, campaign_id, message: randomUUID() };
  addEvent(audience, contact, { ...about, kind: 'sent', at, status: 'sent' });
  addEvent(audience, contact, { ...about, kind: 'delivered', at: at + 2 * SECOND, status: 'delivered' });
  // about half of the recipients read the message
  if (campaign.fields && channel === 'whatsapp_template' && about.message < '8')
    addEvent(audience, contact, { ...about, kind: 'read', at: at + 6 * SECOND, status: 'read' });
}

function report({ sends }: Audience, { name: campaign_name }: Campaign, at: number) {
  const { enabled, emails, phones } = sends.reportSettings;
  if (!enabled) return;
  for (const [channel, all] of [['email', emails] as const, ['whatsapp', phones] as const])
    for (const recipient of all)
      sends.reports.unshift({ id: randomUUID(), campaign_name, recipient, channel, at });
}

const times = ({ starts, ends, zone, started, updated }: Campaign) => ({
  started_at: started ? timeAt(started) : '',
  updated_at: timeAt(updated),
  send_window_start_at: starts ? timeAt(starts) : '',
  send_window_end_at: ends ? timeAt(ends) : '',
  send_window_timezone: zone,
});

function row(audience: Audience, campaign: Campaign, own: SentMessage[]) {
  const { id, name, channel, status, list_name, filters, subject, body_text, template_name } = campaign;
  const { send_strategy, folder_id, last_error, schedule, sender_phone_number_id, experiment } = campaign;
  const { messages, delivered, failed } = countsOf(own);
  return {
    ...{ id, name, channel, status, list_name, filters, subject, body_text, template_name, send_strategy },
    ...{ folder_id, last_error, schedule, sender_phone_number_id, transport_mode: 'single' },
    ...times(campaign),
    total_count: messages + stillWaiting(audience, campaign).length,
    delivered_count: delivered,
    failed_count: failed,
    delivery_failed_count: 0,
    dispatch_completed_at: channel === 'email' && status === 'sent' ? timeAt(campaign.updated) : '',
    ...(experiment && {
      email_options: {
        experiment: { sample_percent: experiment.sample_percent, wait_hours: experiment.wait_hours },
      },
    }),
  };
}

const messagesByCampaign = (audience: Audience) => {
  const all = new Map<string, SentMessage[]>();
  for (const message of allMessages(audience)) {
    const own = all.get(message.campaign_id);
    if (own) own.push(message);
    else all.set(message.campaign_id, [message]);
  }
  return all;
};

const contains = (text: string, search: string) => text.toLowerCase().includes(search.trim().toLowerCase());

const columns: Record<string, string> = {
  total: 'total_count',
  delivered: 'delivered_count',
  failed: 'failed_count',
  updated: 'updated_at',
};

export function library(audience: Audience, { query }: Call) {
  const { sends } = audience;
  const [folder, search, status, sort, direction] = ['folder', 'search', 'status', 'sort', 'direction'].map(
    (key) => query.get(key) ?? '',
  ) as [string, string, string, string, string];
  const lies = ({ folder_id }: { folder_id: string }) =>
    !folder || (folder === 'none' ? !folder_id : folder_id === folder);
  const messages = messagesByCampaign(audience);
  const rows =
    query.get('kind') === 'drafts'
      ? sends.drafts
          .filter((draft) => lies(draft) && contains(draft.form.name, search))
          .map(({ updated, ...draft }) => ({ ...draft, name: draft.form.name, updated_at: timeAt(updated) }))
      : sends.campaigns
          .filter(
            (one) =>
              lies(one) &&
              contains(`${one.name} ${one.subject} ${one.template_name}`, search) &&
              (!status || one.status === status),
          )
          .map((one) => row(audience, one, messages.get(one.id) ?? []));
  const ordered = sorted<object>(rows, columns[sort] ?? sort, direction);
  return { items: page(ordered, query), count: rows.length };
}

/** Campaigns composed by the owner, newest first. */
export function composed(audience: Audience) {
  const messages = messagesByCampaign(audience);
  return audience.sends.campaigns
    .filter(({ fields }) => fields)
    .map((one) => {
      const { name, status, total_count, delivered_count } = row(audience, one, messages.get(one.id) ?? []);
      const { app_id, sms_options } = composedFields(one);
      return {
        name,
        from:
          one.channel === 'sms'
            ? asText(Object(sms_options).from_number)
            : audience.sends.mailSenders.find((sender) => sender.app_id === app_id)?.sender_email,
        status,
        recipients: total_count,
        delivered: delivered_count,
        starts: one.started || one.starts,
        ends: one.ends,
      };
    });
}

export const folders = ({ sends: { folders: all, campaigns, drafts } }: Audience) => ({
  folders: all.map(({ id, name }) => ({
    id,
    name,
    campaigns_count: campaigns.filter(({ folder_id }) => folder_id === id).length,
    drafts_count: drafts.filter(({ folder_id }) => folder_id === id).length,
  })),
});

export function fileRow({ sends }: Audience, { ids, body }: Call) {
  const kind = ids.kind === 'drafts' ? sends.drafts : sends.campaigns;
  const folder = asText(body.folder_id);
  if (folder) found(sends.folders, folder);
  found<{ id: string; folder_id: string }>(kind, ids.id).folder_id = folder;
}

export function saveFolder({ sends }: Audience, name: string, id?: string) {
  if (!name) throw new Refusal(422, 'A name is required');
  if (sends.folders.some((one) => one.id !== id && one.name.toLowerCase() === name.toLowerCase()))
    throw new Refusal(409, 'A folder with this name already exists');
  if (id) found(sends.folders, id).name = name;
  else sends.folders.push({ id: `folder-${randomUUID()}`, name });
}

export function removeFolder({ sends }: Audience, id?: string) {
  const folder = found(sends.folders, id);
  sends.folders = sends.folders.filter((one) => one !== folder);
  for (const one of [...sends.campaigns, ...sends.drafts])
    if (one.folder_id === folder.id) one.folder_id = '';
}

const explanations: Record<string, [label: string, action: string, hebrew: string, hebrewAction: string]> = {
  mailbox_full: [
    'The mailbox is full',
    'Try again in a few days, or write to them on WhatsApp.',
    'תיבת הדואר מלאה',
    'אפשר לנסות שוב בעוד כמה ימים, או לכתוב ב־WhatsApp.',
  ],
  131026: [
    'The number isn’t on WhatsApp',
    'Check the number with the customer, or write them an email.',
    'המספר לא נמצא ב־WhatsApp',
    'כדאי לבדוק את המספר עם הלקוח, או לשלוח אימייל.',
  ],
};

function failureSummary(messages: SentMessage[]) {
  const failed = messages.filter(({ outcomes }) => outcomes.failed);
  const codes = [...new Set(failed.map(({ code }) => code))];
  return {
    total: failed.length,
    groups: codes.map((code) => {
      const [label, action, hebrew, hebrewAction] = explanations[code] ?? [];
      return {
        code,
        count: failed.filter((one) => one.code === code).length,
        explanations: label ? { en: { label, action }, he: { label: hebrew, action: hebrewAction } } : {},
      };
    }),
  };
}

export function details(audience: Audience, { ids }: Call) {
  const campaign = found(audience.sends.campaigns, ids.campaign);
  const own = allMessages(audience).filter(({ campaign_id }) => campaign_id === campaign.id);
  const recipients = own.map(({ id, contact, outcomes, error, code }) => {
    const { full_name, first_name, email, phone } = contactWith(audience, contact);
    const time = (at?: number) => (at ? timeAt(at) : '');
    return {
      ...{ id, contact_id: contact, full_name, first_name, email, phone, error_code: code },
      channel_address: campaign.channel === 'email' ? email : phone,
      status: outcomes.failed ? 'failed' : outcomes.read ? 'read' : outcomes.delivered ? 'delivered' : 'sent',
      ...{
        sent_at: time(outcomes.sent),
        delivered_at: time(outcomes.delivered),
        read_at: time(outcomes.read),
      },
      ...{ error, error_message: error },
    };
  });
  return {
    campaign: {
      ...composedFields(campaign),
      ...row(audience, campaign, own),
      failure_summary: failureSummary(own),
    },
    recipients,
  };
}

/** The exact text that a recipient was sent. */
export function messageCopy(audience: Audience, { ids }: Call) {
  const campaign = found(audience.sends.campaigns, ids.campaign);
  const message = allMessages(audience).find(({ id }) => id === ids.recipient);
  if (!message) throw new Refusal(404, 'Recipient not found');
  if (!campaign.keepsCopies) return { snapshot: null };
  const { first_name, phone } = contactWith(audience, message.contact);
  const template = { name: campaign.template_name, language: 'en' };
  return {
    snapshot: {
      captured_at: timeAt(message.at - SECOND),
      sender: { display_phone: '+1 555 0100', phone_number_id: campaign.sender_phone_number_id },
      recipient: { phone },
      rendered_sections: [
        { text: `Hi ${first_name},\n${campaign.body_text}` },
        { text: 'Olive Street Bakery' },
      ],
      template,
      request: { to: phone, type: 'template', template: { ...template, parameters: [first_name] } },
      sha256: Buffer.from(message.id).toString('hex').padEnd(64, '0').slice(0, 64),
    },
  };
}

const scheduleColumns: Record<string, string> = {
  time: 'send_window_start_at',
  channel: 'channel',
  audience: 'list_name',
  status: 'status',
};

export function scheduled(audience: Audience, { query }: Call) {
  const withPast = query.get('include_closed') === 'true';
  const [search, channel, sort, direction] = ['search', 'channel', 'sort', 'direction'].map(
    (key) => query.get(key) ?? '',
  ) as [string, string, string, string];
  const messages = messagesByCampaign(audience);
  const rows = audience.sends.campaigns
    .filter(
      (one) =>
        one.starts &&
        (withPast || (!one.started && ['queued', 'paused', 'failed'].includes(one.status))) &&
        (!channel || channel === 'all' || one.channel === channel) &&
        contains(`${one.name} ${one.subject} ${one.body_text}`, search),
    )
    .map((one) => row(audience, one, messages.get(one.id) ?? []));
  const ordered = sorted(rows, scheduleColumns[sort] ?? sort, direction);
  return {
    campaigns: page(ordered, query),
    has_more: ordered.length > Number(query.get('offset')) + (Number(query.get('limit')) || 50),
  };
}

export function reschedule(audience: Audience, call: Call, accounts: string[]) {
  const { ids, body } = call;
  const campaign = found(audience.sends.campaigns, ids.campaign);
  if (body.expected_updated_at !== timeAt(campaign.updated))
    throw new Refusal(409, 'This send was changed elsewhere. Check it and try again.');
  const status = asText(body.status);
  if (campaign.started || !['queued', 'paused', 'failed'].includes(campaign.status))
    throw new Refusal(409, 'This send has already started.');
  if (body.filters) return rewrite(audience, campaign, call, accounts);
  if (status !== 'queued' && status !== 'paused' && status !== 'cancelled')
    throw new Refusal(422, 'Unknown status');
  Object.assign(campaign, { status, updated: Date.now(), ...(status === 'queued' && { last_error: '' }) });
}

export function resume({ sends }: Audience, { ids }: Call) {
  const campaign = found(sends.campaigns, ids.campaign);
  if (campaign.status !== 'paused') throw new Refusal(409, 'This campaign isn’t paused');
  start(campaign);
}

/** The results of a test: two versions are each sent to half of a first group, and the rest gets the better one. */
export function experimentOf(audience: Audience, { ids }: Call) {
  const campaign = found(audience.sends.campaigns, ids.campaign);
  const own = allMessages(audience).filter(({ campaign_id }) => campaign_id === campaign.id);
  const { failed } = countsOf(own);
  const queue = [
    ...(failed ? [{ status: 'failed', count: failed, reason: '' }] : []),
    ...(campaign.experiment?.state === 'running'
      ? [
          {
            status: 'retry',
            count: stillWaiting(audience, campaign).length,
            reason: 'ab_observation',
            next_attempt_at: timeAt(campaign.started + campaign.experiment.wait_hours * 3600 * SECOND),
          },
        ]
      : []),
  ];
  const test = campaign.experiment;
  if (!test || !campaign.started) return { experiment: null, queue };
  const sample =
    test.state === 'running' ? own : own.slice(0, Math.ceil((own.length * test.sample_percent) / 100));
  // if version B won, people who opened or clicked are counted as recipients of B; otherwise each version has one half
  const engaged = sample.filter(({ outcomes }) => outcomes.clicked || outcomes.opened);
  const others = sample.filter((one) => !engaged.includes(one));
  const half = Math.floor(sample.length / 2);
  const isWon = test.state === 'won';
  const b = isWon ? [...engaged, ...others].slice(0, half) : sample.slice(0, half);
  const a = sample.filter((one) => !b.includes(one));
  const engagedOf = (all: SentMessage[]) =>
    test.state === 'tied' ? 0 : all.filter((one) => engaged.includes(one)).length;
  const score = (all: SentMessage[]) => ({ sent: countsOf(all).sent, engaged: engagedOf(all) });
  return {
    experiment: {
      winner: test.state === 'running' ? '' : isWon ? 'B' : 'A',
      cohorts: [
        { cohort: 'A', count: a.length },
        { cohort: 'B', count: b.length },
      ],
      scores: {
        A: score(a),
        B: score(b),
        basis: test.state === 'tied' ? 'tie_or_no_events_original_A' : 'observed_events',
      },
    },
    queue,
  };
}

export function reportHistory({ sends }: Audience) {
  return sends.reports.map(({ at, channel, ...one }) => ({
    ...one,
    channel,
    status: 'queued_email',
    delivery_status: one.error
      ? 'failed'
      : Date.now() - at < 3 * SECOND
        ? channel === 'email'
          ? 'queued_email'
          : 'queued'
        : 'delivered',
    delivery_error: one.error ?? '',
    created_at: at ? timeAt(at) : timeNow(),
  }));
}
