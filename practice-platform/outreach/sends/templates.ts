// Message templates: those that WhatsApp has for each business account, and the owner's drafts. WhatsApp decides on a
// submitted template within seconds, and rejects those that promise too much.
import { randomUUID } from 'node:crypto';
import { asText, Refusal, timeAt, type Call } from '../../server/routes.ts';
import { found } from '../contact-store.ts';
import { SECOND, type Audience } from '../records.ts';
import type { Component, Template } from './records.ts';

const JUDGED_AFTER = 3 * SECOND;
const REJECTED_WORD = /guaranteed/i;

const partOf = ({ components }: Pick<Template, 'components'>, type: string) =>
  components.find((one) => one.type === type);

function judged(template: Template): Template {
  if (template.status !== 'PENDING' || template.judgedAt > Date.now()) return template;
  const isRejected = template.components.some(({ text = '' }) => REJECTED_WORD.test(text));
  template.status = isRejected ? 'REJECTED' : 'APPROVED';
  template.rejected_reason = isRejected
    ? 'The message promises a result. Remove “guaranteed” and submit it again.'
    : '';
  template.updated = template.judgedAt;
  return template;
}

const officialRow = (template: Template) => {
  const { judgedAt: _, updated, status, ...record } = judged(template);
  const isJudged = status !== 'PENDING';
  return {
    ...record,
    status,
    meta_template_id: template.id,
    submitted_at: timeAt(updated),
    status_changed_at: isJudged ? timeAt(updated) : '',
    quality_score: status === 'APPROVED' ? 'GREEN' : '',
  };
};

const localRow = ({ judgedAt: _, updated, status: local_status, ...record }: Template) => ({
  ...record,
  local_status,
  updated_at: timeAt(updated),
});

const events = [
  [
    'order_received',
    'Thank you for your order',
    'Hi {{first_name}}, we have your order and start baking at 5 am.',
  ],
  ['invoice', 'Your invoice from Olive Street Bakery', 'Hi {{first_name}}, your invoice is attached.'],
] as const;

export const templatesOf = ({ sends, contacts }: Audience, account: string) => ({
  official_whatsapp_templates: sends.official.filter(({ waba_id }) => waba_id === account).map(officialRow),
  whatsapp_templates: sends.local.map(localRow),
  email_templates: contacts.size
    ? events.map(([event_type, subject, body_text]) => ({ id: event_type, event_type, subject, body_text }))
    : [],
});

/** The parts of a template in WhatsApp's form. */
function componentsOf(body: Record<string, unknown>): Component[] {
  if (Array.isArray(body.components)) return body.components as Component[];
  const format = asText(body.header_format) || 'TEXT';
  const buttons = Array.isArray(body.buttons) ? body.buttons : [];
  const [header, text, footer] = ['header_text', 'body_text', 'footer_text'].map((key) => asText(body[key]));
  return [
    ...(format === 'TEXT'
      ? header
        ? [{ type: 'HEADER', format, text: header }]
        : []
      : [{ type: 'HEADER', format, example: { header_url: [asText(body.header_url)] } }]),
    { type: 'BODY', text },
    ...(footer ? [{ type: 'FOOTER', text: footer }] : []),
    ...(buttons.length ? [{ type: 'BUTTONS', buttons }] : []),
  ];
}

const nameOf = (body: Record<string, unknown>) => asText(body.name).trim().toLowerCase().replace(/\W+/g, '_');

function problemsOf(body: Record<string, unknown>, components: Component[]): string[] {
  const text = partOf({ components }, 'BODY')?.text ?? '';
  const header = partOf({ components }, 'HEADER');
  const buttons = partOf({ components }, 'BUTTONS')?.buttons ?? [];
  const marks = [...text.matchAll(/\{\{(\d+)\}\}/g)].map(([, mark]) => Number(mark));
  const url = Object(Object(header).example).header_url?.[0];
  return [
    !nameOf(body) && 'The template needs a name.',
    !text.trim() && 'The message needs a text.',
    text.length > 1024 && 'The message has more than 1,024 characters.',
    marks.some((mark, at) => mark > at + 1) && 'Number the variables from {{1}} on, without gaps.',
    /^\{\{\d+\}\}|\{\{\d+\}\}$/.test(text.trim()) && 'The message can’t begin or end with a variable.',
    (header?.text?.length ?? 0) > 60 && 'The header has more than 60 characters.',
    url !== undefined &&
      !/^(https:\/\/|\/api\/)/.test(url) &&
      'The header’s file needs an address that begins with https://.',
    buttons.length > 10 && 'A message has at most 10 buttons.',
    buttons.some(({ type, text: label }) => type !== 'COPY_CODE' && !label) && 'Every button needs a label.',
    buttons.some(({ type, url: to }) => type === 'URL' && !/^https?:\/\//.test(asText(to))) &&
      'A button that opens a link needs a web address.',
    buttons.some(
      ({ type, phone_number }) => type === 'PHONE_NUMBER' && !/^\+\d{7,}$/.test(asText(phone_number)),
    ) && 'A button that calls needs a phone number with its country code.',
  ].filter((problem) => typeof problem === 'string');
}

export function check({ body }: Call) {
  const components = componentsOf(body);
  const errors = problemsOf(body, components);
  const [name, language, category] = [nameOf(body), asText(body.language), asText(body.category)];
  const warnings = category === 'UTILITY' ? ['WhatsApp may list it as marketing.'] : [];
  return {
    template: {
      components,
      payload: { name, language, category },
      validation: { valid: !errors.length, errors, warnings },
    },
  };
}

function checked(body: Record<string, unknown>) {
  const components = componentsOf(body);
  const [problem] = problemsOf(body, components);
  if (problem) throw new Refusal(422, problem);
  return { components, name: nameOf(body), language: asText(body.language), category: asText(body.category) };
}

const answerOf = ({ id, name, status }: Template) => ({
  template: { id, name, approval_status: status },
  result: { status },
});

export function submit({ sends }: Audience, body: Record<string, unknown>, waba_id: string) {
  const given = checked(body);
  const isTaken = sends.official.some(
    (one) => one.waba_id === waba_id && one.name === given.name && one.language === given.language,
  );
  if (isTaken) throw new Refusal(409, 'This account already has a template with this name and language.');
  const now = Date.now();
  const template: Template = {
    ...given,
    ...{ id: `official-${randomUUID()}`, waba_id, status: 'PENDING', rejected_reason: '' },
    ...{ judgedAt: now + JUDGED_AFTER, updated: now },
  };
  sends.official.unshift(template);
  return answerOf(template);
}

export function resubmit({ sends }: Audience, body: Record<string, unknown>) {
  const template = judged(found(sends.official, asText(body.template_id)));
  if (template.status === 'PENDING') throw new Refusal(409, 'WhatsApp is still checking this template.');
  const { components, category } = checked({ ...body, name: template.name });
  const now = Date.now();
  const changes = { status: 'PENDING', rejected_reason: '', judgedAt: now + JUDGED_AFTER, updated: now };
  Object.assign(template, { components, category }, changes);
  return answerOf(template);
}

/** Removes a template in all its languages. */
export function removeOfficial({ sends }: Audience, name: string, account: string) {
  const left = sends.official.filter((one) => one.waba_id !== account || one.name !== name);
  if (left.length === sends.official.length) throw new Refusal(404, 'Template not found');
  sends.official = left;
}

export function saveLocal({ sends }: Audience, { body, ids }: Call) {
  const known = ids.template ? found(sends.local, ids.template) : undefined;
  const template: Template = {
    id: known?.id ?? `draft-${randomUUID()}`,
    waba_id: '',
    name: nameOf(body) || 'draft',
    ...{ language: asText(body.language), category: asText(body.category), components: componentsOf(body) },
    ...{ status: 'DRAFT', rejected_reason: '', judgedAt: 0, updated: Date.now() },
  };
  if (known) Object.assign(known, template);
  else sends.local.unshift(template);
  return answerOf(template);
}
