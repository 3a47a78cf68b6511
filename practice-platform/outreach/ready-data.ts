// The customers of a bakery: 5,000 contacts with their messages and events, a dozen lists of contacts and 120
// conversations. The data is the same each time, with times relative to now.
import { DAY_MS, MINUTE_MS } from '../../app/src/shared/durations.ts';
import { readyConnections } from './events/event-connections.ts';
import { readyMarketingData } from './marketing-data.ts';
import { readyJourneys } from './journeys/ready-journeys.ts';
import { timeAt } from '../server/routes.ts';
import { addEvent, emptyAudience, type Audience, type Contact, type Media, type Message } from './records.ts';
import type { Campaign } from './sends/records.ts';
import { addReadySends, pastCampaigns } from './sends/ready-sends.ts';

const CONTACTS = 5000;
const CONVERSATIONS = 120;
const LONG_THREAD = 500;
const MEDIA = '/api/audience/whatsapp/messages';

type Name = [name: string, latin: string];
const hebrew = (text: string): Name[] => text.split(' ').map((pair) => pair.split('=') as Name);

const firstNames: Name[] = [
  ...hebrew(
    'נועה=noa יואב=yoav תמר=tamar אורי=ori מאיה=maya דניאל=daniel שירה=shira איתי=itay יעל=yael עומר=omer',
  ),
  ...'Eva Lena Omar Grace Amira Jonas Mei Sofia Liam Hana Marco Ines Tom Zara Felix Aisha Ben Clara Hugo Nadia'
    .split(' ')
    .map((name): Name => [name, name.toLowerCase()]),
];
const lastNames: Name[] = [
  ...hebrew(
    'כהן=cohen לוי=levi מזרחי=mizrahi פרץ=peretz ביטון=biton אברהם=avraham פרידמן=friedman שחר=shahar',
  ),
  ...'Stern Fischer Haddad Okafor Rossi Tanaka Novak Silva Berger Nasser Dubois Larsen Moreno Weiss Khan Murphy'
    .split(' ')
    .map((name): Name => [name, name.toLowerCase()]),
];
const tags = ['wholesale', 'weekly-order', 'events', 'gluten-free', 'neighborhood', 'newsletter', 'VIP'];

const listNames: [
  name: string,
  description: string,
  source: string,
  belongs: (contact: Contact, at: number) => boolean,
][] = [
  [
    'Newsletter',
    'Once a month, what’s new at the bakery',
    'csv_import',
    ({ tags }) => tags.includes('newsletter'),
  ],
  [
    'Wholesale customers',
    'Cafés and shops that order every week',
    'manual',
    ({ tags }) => tags.includes('wholesale'),
  ],
  ['לקוחות השכונה', 'גרים קרוב ובאים לבד', 'manual', ({ tags }) => tags.includes('neighborhood')],
  ['VIP', '', 'agent', ({ tags }) => tags.includes('VIP')],
  ['Gluten-free', 'Ask before we bake', 'agent', ({ tags }) => tags.includes('gluten-free')],
  ['Event catering', 'Asked for an offer in the last year', 'app', ({ tags }) => tags.includes('events')],
  ['Holiday orders', '', 'file_import', (_, at) => at % 17 === 0],
  ['Friday pickup', 'Reminder on Thursday evening', 'manual', (_, at) => at % 23 === 0],
  ['Asked for the price list', '', 'app', (_, at) => at % 41 === 0],
  [
    'Not reached in June',
    'Made of the failed sends of a campaign',
    'delivery_retry',
    (_, at) => at % 97 === 0,
  ],
  ['Staff and friends', '', 'manual', (_, at) => at < 14],
  ['Spring tasting', 'Guests of the tasting evening', 'manual', (_, at) => at % 211 === 0],
];

export function readyAudience(numbers: { phone_number_id: string; waba_id: string }[]): Audience {
  const now = Date.now();
  const audience = emptyAudience();
  const past = pastCampaigns(now);
  addContacts(audience, past, now);
  audience.lists = listNames.map(([name, description, source_type, belongs], at) => ({
    id: `list-${at + 1}`,
    name,
    description,
    source_type,
    updated_at: timeAt(now - at * 3.3 * DAY_MS - MINUTE_MS),
    members: new Set([...audience.contacts.values()].filter(belongs).map(({ id }) => id)),
  }));
  audience.workflows = readyJourneys(now);
  audience.data = readyMarketingData();
  audience.connections = readyConnections();
  audience.replyAgents = [
    { id: 'reply-agent-orders', name: 'Order desk' },
    { id: 'reply-agent-catering', name: 'Catering desk' },
  ];
  audience.automations = [
    {
      id: 'automation-welcome',
      name: 'Welcome new contacts',
      description: 'A WhatsApp message on the first day',
      enabled: true,
    },
    {
      id: 'automation-quiet',
      name: 'Remind quiet customers',
      description: 'An email after 60 days without an order',
      enabled: false,
    },
  ];
  audience.rules = [
    {
      id: 'rule-prices',
      name: 'Price list',
      keywords: ['price', 'prices', 'מחיר'],
      match_mode: 'contains',
      phone_number_id: '',
      action: 'add_to_list',
      target_id: 'list-9',
      enabled: true,
    },
  ];
  const senders = numbers.map(({ phone_number_id }) => phone_number_id);
  addConversations(audience, past, senders, now);
  addAttempts(audience, now);
  addReadySends(audience, past, [...new Set(numbers.map(({ waba_id }) => waba_id))], now);
  return audience;
}

function addContacts(audience: Audience, past: Campaign[], now: number) {
  for (let at = 0; at < CONTACTS; at++) {
    const [first, firstLatin] = firstNames[at % firstNames.length]!;
    const isHebrew = /[א-ת]/.test(first);
    const families = lastNames.filter(([name]) => /[א-ת]/.test(name) === isHebrew);
    const round = Math.floor(at / firstNames.length);
    const [last, lastLatin] = families[round % families.length]!;
    const middle = isHebrew ? '' : ` ${'ABCDEFGHJKLM'[Math.floor(round / families.length)] ?? ''}.`;
    const created = now - ((at * 37) % 900) * DAY_MS - (at % 1440) * MINUTE_MS;
    const contact: Contact = {
      id: `contact-${at + 1}`,
      full_name: `${first}${round < families.length ? '' : middle} ${last}`,
      first_name: first,
      email:
        at % 9 === 4
          ? ''
          : `${firstLatin}.${lastLatin}${round < families.length ? '' : at}@customers.example`,
      phone: at % 9 === 7 ? '' : `+9725${String(20_000_000 + at * 1237).padStart(8, '0')}`,
      status: 'active',
      created_at: timeAt(created),
      updated_at: timeAt(now - ((at * 7919) % 575_999) * MINUTE_MS),
      source_type: ['csv_import', 'app', 'manual', 'agent'][at % 4]!,
      locale: isHebrew ? 'he' : 'en',
      tags: tags.filter((_, index) => (at * 7 + index * 11) % 13 < 2),
      fields: { lead_score: (at * 29) % 101, ...(at % 5 === 0 && { town: isHebrew ? 'חיפה' : 'Haifa' }) },
      consent: {},
    };
    addConsent(audience, contact, at, created);
    audience.contacts.set(contact.id, contact);
    addActivity(audience, contact, at, created, past);
  }
  const priya = audience.contacts.get('contact-21')!;
  Object.assign(priya, { full_name: 'Priya Nair', first_name: 'Priya', email: 'pnair@customers.example' });
}

function addConsent(audience: Audience, contact: Contact, at: number, created: number) {
  const changed = created + 20 * DAY_MS;
  if (at % 3 === 0)
    contact.consent.email_opt_in = {
      granted_at: timeAt(created),
      source: 'Order form on the website',
      evidence: 'Ticked “Send me news”',
    };
  if (at % 4 === 0)
    contact.consent.whatsapp_opt_in = { granted_at: timeAt(created), source: 'First message' };
  if (at % 31 === 30) contact.consent.sms_opt_out = true;
  if (at % 37 === 36) {
    contact.status = 'unsubscribed';
    Object.assign(contact.consent, {
      whatsapp_opt_out: true,
      unsubscribed_at: timeAt(changed),
      unsubscribe_source: 'whatsapp_reply',
    });
  } else if (at % 53 === 52) contact.status = 'bounced';
  else if (at % 71 === 70) contact.status = 'suppressed';
  else if (at % 101 === 100) contact.status = 'archived';
  if (contact.status === 'bounced' || at % 71 === 70)
    contact.emailBlocks = [
      {
        id: `block-${at}`,
        scope: at % 2 ? 'app' : 'global',
        app_name: 'Order page',
        created_at: timeAt(changed),
        source: 'contact_import',
        reason: 'Mailbox doesn’t exist',
      },
    ];
  if (contact.status === 'active') return;
  const isOwn = contact.status === 'unsubscribed';
  audience.changes.push({
    contact: contact.id,
    at: changed,
    before: { status: 'active' },
    after: { status: contact.status, consent: { ...contact.consent } },
    actor_kind: isOwn ? 'contact' : 'user',
    actor_id: isOwn ? contact.phone : 'owner-dana',
    source: isOwn ? 'whatsapp_reply' : 'contact_editor',
  });
}

/** Adds a contact's events: joining the audience, and those of up to three campaigns that were sent afterwards. */
function addActivity(audience: Audience, contact: Contact, at: number, created: number, past: Campaign[]) {
  const { id, email } = contact;
  addEvent(audience, id, { kind: 'joined', at: created, title: 'Added to your audience' });
  const since = past.filter(({ started, channel }) => started > created && (email || channel !== 'email'));
  const count = Math.min(since.length, (at + Math.floor(at / firstNames.length)) % 4);
  for (let index = 0; index < count; index++) {
    const campaign = since[(at * 3 + index) % since.length]!;
    const { channel, name: title, started, body_text: body } = campaign;
    const isMail = channel === 'email';
    const sent = started + (at % 90) * MINUTE_MS;
    const add = (
      kind: 'sent' | 'delivered' | 'read' | 'failed' | 'opened' | 'clicked',
      minutes: number,
      more = {},
    ) =>
      addEvent(audience, id, {
        ...{ kind, at: sent + minutes * MINUTE_MS, title, channel, status: kind, campaign_id: campaign.id },
        message: `${id}-${index}`,
        observation: { source: isMail ? 'email_delivery_log' : 'provider_webhook' },
        ...more,
      });
    if ((at + index) % 19 === 18) {
      const error = isMail ? 'The mailbox is full.' : 'The number isn’t on WhatsApp.';
      add('failed', 0, { error, code: isMail ? 'mailbox_full' : '131026' });
      continue;
    }
    add('sent', 0, { body });
    add('delivered', 1);
    if (channel === 'whatsapp_template' && at % 3) add('read', 9);
    if (isMail && at % 2) add('opened', 44, { suspected: at % 7 === 1, namespace: at % 9 ? '' : 'mailer' });
    if (at % 6 === 1)
      add('clicked', 46, {
        url: at % 4 === 1 ? 'https://bakery.example/order' : 'https://bakery.example/חלות',
        ...{ ip_address: `203.0.113.${at % 250}`, observation: { source: 'tracked_url_request' } },
        user_agent: at === 7 ? '=HYPERLINK("https://evil.practice.example")' : 'Mozilla/5.0 (iPhone)',
      });
  }
}

const asked = [
  'Hi, do you still have rye?',
  'אפשר להזמין חלה לשישי?',
  'What time do you open?',
  'Thanks!',
  'תודה רבה',
];
const answers = [
  'Yes, two loaves. Shall we keep one?',
  'בטח, נשמור לך אחת.',
  'At 7, every day but Saturday.',
  'See you soon!',
];

function addConversations(audience: Audience, past: Campaign[], senders: string[], now: number) {
  const told = past.filter(({ channel }) => channel === 'whatsapp_template');
  const reachable = [...audience.contacts.values()].filter(
    ({ phone, status }) => phone && status === 'active',
  );
  for (let at = 0; at < CONVERSATIONS; at++) {
    const contact = reachable[at * 7]!;
    const latest = now - at * at * 4 * MINUTE_MS - 3 * MINUTE_MS;
    const { id: campaign_id, name: campaign_name } = told[at % told.length]!;
    const count = at === 1 ? LONG_THREAD : 3 + (at % 6);
    const messages = Array.from({ length: count }, (_, index): Message => {
      const isFirst = index === 0;
      const isOwn = isFirst || index % 2 === 0;
      return {
        id: `message-${at}-${index}`,
        direction: isOwn ? 'outbound' : 'inbound',
        text: isFirst
          ? `Hi ${contact.first_name}, our ${campaign_name.toLowerCase()} starts tomorrow.`
          : isOwn
            ? answers[(at + index) % answers.length]!
            : asked[(at + index) % asked.length]!,
        at: latest - (count - 1 - index) * 17 * MINUTE_MS,
        source: isFirst ? 'campaign' : isOwn ? 'manual' : 'customer',
        ...(isFirst && { template_name: 'weekly_news', campaign_name, campaign_id }),
        ...(at % 29 === 11 && index === count - 1 && { failed: 'The customer’s phone can’t be reached.' }),
      };
    });
    if (at % 13 === 5) messages.splice(1); // this customer hasn't replied to the campaign
    if (at === 1) messages.splice(-8, 8, ...everyKind(messages.at(-8)!.at));
    audience.conversations.push({
      key: `conversation-${at + 1}`,
      contact: contact.id,
      sender: senders[at % Math.max(1, senders.length)] ?? '',
      template_name: 'weekly_news',
      campaign_name,
      list_name: 'Newsletter',
      messages,
      openUntil: at % 4 === 3 ? 0 : now + DAY_MS,
    });
    for (const { direction, at: time, text } of messages)
      if (direction === 'inbound')
        addEvent(audience, contact.id, {
          kind: 'replies',
          at: time,
          body: text,
          channel: 'whatsapp_template',
        });
  }
}

/** One message of each WhatsApp type. */
function everyKind(start: number): Message[] {
  const media = (type: string, name: string, more: Partial<Media> = {}): Partial<Message> => ({
    text: `[${type}]`,
    media: [{ type, url: `${MEDIA}/${name}`, ...more }],
  });
  const all: Partial<Message>[] = [
    media('image', 'cake.png', { caption: 'Like this one, please' }),
    media('audio', 'voice.wav'),
    media('video', 'loaf.webm'),
    media('document', 'order.pdf', { filename: 'Order for Friday.pdf' }),
    media('document', 'page.html', { filename: 'Invitation.html' }),
    {
      text: '',
      location: { name: 'The party', address: '12 Olive Street, Haifa', latitude: 32.794, longitude: 34.989 },
    },
    {
      text: '',
      shared_contacts: [{ name: { formatted_name: 'Hana Berger' }, phones: [{ phone: '+972 52 555 0134' }] }],
    },
    media('image', 'expired.png'),
  ];
  return all.map((one, index) => ({
    id: `message-kind-${index}`,
    direction: 'inbound',
    text: '',
    source: 'customer',
    at: start + index * 2 * MINUTE_MS,
    ...one,
  }));
}

function addAttempts(audience: Audience, now: number) {
  const operations = [
    'contacts.import',
    'lists.create',
    'whatsapp.reply',
    'campaigns.send',
    'contacts.create',
  ];
  audience.attempts = Array.from({ length: 130 }, (_, at) => ({
    id: `attempt-${130 - at}`,
    started_at: (now - at * 97 * MINUTE_MS) / 1000,
    operation: operations[at % operations.length]!,
    source: ['http', 'agent', 'mcp'][at % 3]!,
    status: at % 11 === 4 ? 'failed' : at % 17 === 8 ? 'rejected' : 'succeeded',
    duration_ms: 40 + ((at * 31) % 900),
    http_status: at % 11 === 4 ? 500 : at % 17 === 8 ? 409 : 200,
    error_type: at % 11 === 4 ? 'provider_timeout' : undefined,
    references: { list: `list-${1 + (at % 12)}` },
  }));
}
