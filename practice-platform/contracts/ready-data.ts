// The bakery's two workspaces at the start: papers of every kind, contracts in every status, and three templates.
import { randomUUID } from 'node:crypto';
import { DAY_MS } from '../../app/src/shared/durations.ts';
import { timeAt } from '../server/routes.ts';
import type { Desk } from './desk.ts';
import { setText, type Paragraph } from './paper.ts';
import { reshaped } from './pdf.ts';
import {
  signersOf,
  type Contract,
  type Field,
  type Recipient,
  type Spec,
  type StoredFile,
} from './records.ts';
import { addTemplate } from './templates.ts';

const timeAgo = (days: number) => timeAt(Date.now() - days * DAY_MS);
const dateIn = (days: number) => new Date(Date.now() + days * DAY_MS).toISOString().slice(0, 10);

const cateringPaper: Paragraph[] = [
  { text: 'Catering agreement', size: 1.8, isBold: true },
  {
    text: 'Between Olive Street Bakery, 12 Olive Street, and the customer named below. The bakery delivers bread and pastries every working day before 7:00.',
  },
  { text: 'Price and payment', size: 1.2, isBold: true },
  {
    text: 'The customer pays 1,450 a month, within 30 days of the invoice. Orders can be changed until 16:00 on the day before delivery.',
  },
  { text: 'Term', size: 1.2, isBold: true },
  { text: 'The agreement runs for 12 months. Either side may end it with 60 days of notice in writing.' },
  { text: 'Full name: ___' },
  { text: 'Email: ___' },
  { text: 'Date: ___' },
  { text: 'Signature: ___' },
];

const hebrewPaper: Paragraph[] = [
  { text: 'הסכם אספקת מאפים', size: 1.8, isBold: true },
  { text: 'בין מאפיית רחוב הזית לבין הלקוח ששמו מופיע מטה. האספקה מתבצעת בכל יום עבודה לפני השעה 7:00.' },
  { text: 'הלקוח משלם 1,450 ש״ח בחודש, בתוך 30 ימים ממועד החשבונית.' },
  { text: 'שם מלא: ___' },
  { text: 'תאריך: ___' },
  { text: 'חתימה: ___' },
];

const longPaper = (pages: number): Paragraph[] =>
  Array.from({ length: pages }, (_, at) => [
    { text: `Schedule ${at + 1}`, size: 1.5, isBold: true },
    ...Array.from({ length: 15 }, (_line, line) => ({
      text: `${at + 1}.${line + 1} Deliveries under this schedule follow the order sheet of the week, and every change is confirmed in writing.`,
    })),
  ]).flat();

/** Files for trying uploads, by name. */
export const samplePapers: Record<string, () => Promise<Uint8Array>> = {
  'catering-agreement.pdf': () => setText(cateringPaper),
  'hebrew-agreement.pdf': () => setText(hebrewPaper),
  'mixed-sizes.pdf': async () => {
    const { joined } = await import('./pdf.ts');
    return joined([await setText(cateringPaper), await setText(cateringPaper, [842, 595])]);
  },
  'turned-and-cropped.pdf': async () =>
    reshaped(await setText(cateringPaper), [{ page: 0, turn: 90, crop: [40, 60, 480, 700] }]),
  'forty-pages.pdf': () => setText(longPaper(40)),
  'scan.pdf': async () => {
    const { drawPage } = await import('./pdf.ts');
    const { PDFDocument } = await import('pdf-lib');
    const scan = await PDFDocument.create();
    const picture = await scan.embedPng(await drawPage(await setText(cateringPaper), 0));
    scan.addPage([595, 842]).drawImage(picture, { x: 0, y: 0, width: 595, height: 842 });
    return scan.save();
  },
  'broken.pdf': async () => Buffer.from('%PDF-1.7\nthis file was cut off'),
  'empty.pdf': async () => Buffer.alloc(0),
};

const person = (name: string, email: string, more: Partial<Recipient> = {}): Recipient => ({
  id: randomUUID().replaceAll('-', ''),
  name,
  email,
  role: 'signer',
  order: 1,
  ...more,
});

/** One recipient's fields for name, date and signature, placed on the lines of the sample agreement. */
function readyFields(document_id: string, recipient_id: string, isHebrew: boolean): Field[] {
  const place = { document_id, recipient_id, page: 0, width: 0.36, height: 0.026, required: true };
  const [name, date, signature] = isHebrew
    ? [
        { x: 0.42, y: 0.221 },
        { x: 0.44, y: 0.269 },
        { x: 0.43, y: 0.318 },
      ]
    : [
        { x: 0.23, y: 0.37 },
        { x: 0.18, y: 0.467 },
        { x: 0.23, y: 0.516 },
      ];
  const words = isHebrew ? ['שם מלא', 'תאריך', 'חתימה'] : ['Full name', 'Date', 'Signature'];
  return [
    { ...place, ...name!, id: `name-${recipient_id}`, type: 'text', label: words[0]! },
    { ...place, ...date!, id: `date-${recipient_id}`, type: 'date', label: words[1]! },
    { ...place, ...signature!, id: `sign-${recipient_id}`, type: 'signature', label: words[2]! },
  ];
}

export function addReadyData(desk: Desk, owner: string, business: string) {
  const main = desk.addWorkspace(owner, business, 'Olive Street contracts');
  const second = desk.addWorkspace(owner, business, 'Staff agreements');

  const paper = (name: string, pages: number, workspace_id = main.id): StoredFile =>
    desk.addFile({ workspace_id, name, pages, bytes: samplePapers[name]! });
  const catering = paper('catering-agreement.pdf', 1);
  const hebrew = paper('hebrew-agreement.pdf', 1);
  paper('turned-and-cropped.pdf', 1);

  const specFor = (title: string, recipients: Recipient[], document = catering): Spec => ({
    title,
    message: 'Please look over the agreement and sign it.',
    language: document === hebrew ? 'he' : 'en',
    signing_options: { authentication: 'link', email_invitation: true, delivery_mode: 'recipient' },
    delivery_settings: { copy_emails: [], signer_email_copy: true },
    documents: [document.id],
    recipients,
    fields: signersOf({ recipients } as Spec).flatMap(({ id }) =>
      readyFields(document.id, id, document === hebrew),
    ),
    annotations: [],
    prefill: {},
  });

  /** Adds a contract with a history that fits its status. */
  function add(
    title: string,
    status: string,
    people: Recipient[],
    days: number,
    more: Partial<Contract> = {},
  ) {
    const contract = desk.addContract(main.id, specFor(title, people), {
      status,
      created_at: timeAgo(days),
      updated_at: timeAgo(days / 2),
      ...more,
    });
    const events: [kind: string, ago: number][] = [['draft_saved', days]];
    if (status !== 'draft') {
      contract.expires_at = status === 'expired' ? timeAgo(1) : (more.expires_at ?? timeAgo(days - 30));
      events.push(['sent', days]);
    }
    if (['in_progress', 'completed', 'declined'].includes(status)) {
      contract.opened_at = timeAgo(days * 0.8);
      contract.openedBy[people[0]!.id] = contract.opened_at;
      events.push(['signing_link_opened', days * 0.8]);
    }
    const signed =
      status === 'completed' ? signersOf(contract.spec) : status === 'in_progress' ? [people[0]!] : [];
    for (const { id, name } of signed) {
      contract.signatures[id] = {
        signer_name: name || 'Yael Mor',
        at: timeAgo(days * 0.6),
        values: {
          [`name-${id}`]: name || 'Yael Mor',
          [`date-${id}`]: dateIn(-days * 0.6),
          [`sign-${id}`]: { method: 'typed', name: name || 'Yael Mor' },
        },
      };
      events.push(['signed', days * 0.6]);
    }
    if (status === 'completed') {
      contract.completed_at = timeAgo(days * 0.5);
      events.push(['completed', days * 0.5]);
      void desk.makeCopies(contract);
    }
    if (['voided', 'declined', 'expired'].includes(status)) events.push([status, 1]);
    const first = signed[0]?.id ?? people[0]?.id ?? '';
    contract.events = events.map(([kind, ago]) => ({
      kind,
      at: timeAgo(ago),
      actor: /signed|opened|declined/.test(kind) ? first : owner,
      detail: {},
    }));
    return contract;
  }

  const invitation = (contract: Contract, status: string, error_code = '') =>
    contract.deliveries.push({
      id: randomUUID(),
      kind: 'invite',
      channel: 'email',
      destination: contract.spec.recipients[0]!.email,
      recipient_id: contract.spec.recipients[0]!.id,
      status,
      error_code,
      updated_at: contract.created_at,
    });

  add('Wedding cake for the Harels', 'draft', [person('Noga Harel', 'noga@harel.example')], 1);
  invitation(
    add('Bread for Café Luna', 'sent', [person('Lia Stern', 'lia@cafeluna.example')], 3, {
      tags: ['café', 'monthly'],
      folder: 'Cafés',
    }),
    'delivered',
  );
  invitation(
    add('Breakfast for Weiss & Partners', 'sent', [person('Oren Weiss', 'oren@weiss.example')], 25, {
      expires_at: timeAgo(-4),
      reminder_days: 3,
    }),
    'bounced',
    'mailbox_unavailable',
  );
  add(
    'Delivery partnership with Green Wheels',
    'in_progress',
    [
      person('Tamar Gold', 'tamar@greenwheels.example'),
      person('Avi Peretz', 'avi@greenwheels.example', { order: 2, role: 'approver' }),
    ],
    6,
  );
  add('Flour supply, Golan Mill', 'completed', [person('Rami Golan', 'rami@golanmill.example')], 340, {
    folder: 'Suppliers',
    tracking: {
      start_mode: 'date',
      effective_date: dateIn(-330),
      duration_months: 12,
      renewal: 'automatic',
      notice_days: 60,
      reminder_days: 30,
      timezone: 'Asia/Jerusalem',
      obligations: [
        {
          id: randomUUID(),
          title: 'Send the yearly order forecast',
          due_date: dateIn(-2),
          status: 'open',
          assignee_id: owner,
          notes: '',
        },
      ],
    },
    management: { assignee_id: owner, follow_up: dateIn(5), notes: 'Rami prefers a call before any change.' },
  });
  add('Cheese for the weekend market', 'completed', [person('', '')], 40);
  add('Shop window by Studio Kedem', 'declined', [person('Eli Kedem', 'eli@kedem.example')], 12);
  add('Summer kiosk at the port', 'voided', [person('Port office', 'events@port.example')], 50);
  add('Pastry course for Blue School', 'expired', [person('Maya Ziv', 'maya@blueschool.example')], 33);
  const inHebrew = desk.addContract(
    main.id,
    specFor('הסכם אספקה, בית קפה שקד', [person('שקד אורן', 'shaked@cafe.example')], hebrew),
    { status: 'sent', created_at: timeAgo(2), expires_at: timeAgo(-28) },
  );
  inHebrew.events.push({ kind: 'sent', at: timeAgo(2), actor: owner, detail: {} });

  const customer = () => person('', '', { slot_label: 'Customer' });
  const regular = addTemplate(
    desk,
    main.id,
    'Monthly bread delivery',
    specFor('Monthly bread delivery', [customer()]),
    'ctp_monthly',
  );
  const changed = { ...regular.spec, message: 'We’re glad to deliver to you. Please sign.' };
  Object.assign(regular, { revision: 2, spec: changed });
  regular.versions.unshift({ revision: 2, name: regular.name, spec: changed });
  addTemplate(desk, main.id, 'Event catering', specFor('Event catering', [customer()]), 'ctp_event');
  addTemplate(
    desk,
    main.id,
    'Partnership, two signatures',
    specFor('Partnership', [customer(), person('', '', { slot_label: 'Partner', order: 2 })]),
    'ctp_partners',
  );

  const contact = (name: string, email: string) => ({
    id: randomUUID(),
    kind: 'contact',
    name,
    payload: { name, email },
    revision: 1,
  });
  main.assets.push(
    contact('Lia Stern', 'lia@cafeluna.example'),
    contact('Rami Golan', 'rami@golanmill.example'),
    contact('שקד אורן', 'shaked@cafe.example'),
  );
  const versioned = <Content extends object>(content: Content) => ({
    ...content,
    id: randomUUID(),
    archived: false,
    revision: 1,
    versions: [{ ...content, revision: 1 }],
  });
  main.clauses.push(
    versioned({
      title: 'Late payment',
      category: 'Payment',
      content: 'After 30 days the price rises by 1% for each further month.\n\nReminders are free of charge.',
    }),
    versioned({
      title: 'סודיות',
      category: 'כללי',
      content: 'הצדדים ישמרו בסוד כל מידע שיימסר להם במסגרת ההסכם.',
    }),
  );
  main.optionLists.push(
    versioned({ title: 'Delivery days', options: ['Sunday to Thursday', 'Friday only', 'Every day'] }),
    versioned({ title: 'Branches', options: ['Olive Street', 'Port', 'Station'] }),
  );
  paper('hebrew-agreement.pdf', 1, second.id);
  return { main, second, specFor, person };
}
