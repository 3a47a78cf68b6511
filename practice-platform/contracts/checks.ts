// The platform's checks of a contract. Each refusal has a code.
import { answerOf, isData, longestAnswer } from '../../app/src/shared/contract-fields.ts';
import { Refusal } from '../server/routes.ts';
import { isAsked, signersOf, type Field, type Spec, type Values } from './records.ts';

const refuse = (code: string): never => {
  throw new Refusal(422, code);
};

const isEmail = (text: string) => /^[^\s@]+@[^\s@]+\.[^\s@]+$/.test(text.trim());
const isWithin = ({ x, y, width, height }: { x: number; y: number; width: number; height: number }) =>
  [x, y].every((value) => value >= 0) &&
  [width, height].every((value) => value > 0) &&
  x + width <= 1.0001 &&
  y + height <= 1.0001;

/** Checks what every draft needs. `pagesOf` returns a file's number of pages, and 0 if the file is missing. */
export function checkDraft(spec: Spec, pagesOf: (file: string) => number) {
  if (!spec.title?.trim() || spec.title.length > 200) refuse('title_required');
  if (!spec.documents?.length || spec.documents.some((id) => !pagesOf(id))) refuse('documents_required');
  if (!spec.recipients?.length) refuse('recipients_required');
  const { authentication, email_invitation } = spec.signing_options ?? {};
  if (!['link', 'email_otp'].includes(authentication)) refuse('invalid_signing_options');
  const usesMail = authentication !== 'link' || email_invitation !== false;
  const seen = new Set<string>();
  for (const { name, email, role } of spec.recipients) {
    const address = email.trim().toLowerCase();
    const needsBoth = usesMail || role === 'cc';
    if (needsBoth && !name.trim()) refuse('duplicate_or_unnamed_recipient');
    if ((needsBoth && !address) || (address && !isEmail(address))) refuse('invalid_email');
    if (address && seen.has(address)) refuse('duplicate_or_unnamed_recipient');
    seen.add(address);
  }
  for (const field of spec.fields) checkField(field, spec, pagesOf);
  for (const { type, url, image, ...box } of spec.annotations ?? []) {
    const isComplete =
      type === 'link' ? /^https:\/\/\S+$/i.test(url ?? '') : /^data:image\/(png|jpeg);/.test(image ?? '');
    if (!isComplete || !isWithin(box) || box.page >= pagesOf(box.document_id)) refuse('annotation_invalid');
  }
  const { copy_emails = [], whatsapp } = spec.delivery_settings ?? {};
  if (copy_emails.some((email) => !isEmail(email))) refuse('invalid_delivery_settings');
  if (whatsapp && !(whatsapp.phone_number_id && whatsapp.template_name && whatsapp.recipients.length))
    refuse('invalid_delivery_settings');
}

function checkField(
  field: Field,
  { fields, recipients, documents }: Spec,
  pagesOf: (file: string) => number,
) {
  const other = (id: string) => fields.find((one) => one.id === id && one !== field);
  const recipient = recipients.find(({ id }) => id === field.recipient_id);
  if (field.review_status === 'pending') refuse('field_review_required');
  if (!recipient) return refuse('invalid_field_assignment');
  if (recipient.role === 'cc') refuse('cc_cannot_have_fields');
  if (!documents.includes(field.document_id) || field.page >= pagesOf(field.document_id))
    refuse('invalid_field_page');
  if (!isWithin(field)) refuse('invalid_field_bounds');
  const { min_length = 0, max_length, max_mb = 5 } = (field.input_policy ?? {}) as Record<string, number>;
  if (max_length !== undefined && (min_length > max_length || max_length > longestAnswer(field.type)))
    refuse('invalid_field_policy');
  if (max_mb < 1 || max_mb > 5) refuse('invalid_field_policy');
  if (field.condition) {
    const source = other(field.condition.field_id);
    if (!source || source.recipient_id !== field.recipient_id || source.condition)
      refuse('invalid_condition');
  }
  if (field.linked_to) {
    const source = other(field.linked_to);
    const fits =
      source &&
      isData(field.type) &&
      source.type === field.type &&
      source.recipient_id === field.recipient_id &&
      !source.linked_to &&
      !source.condition &&
      !field.condition;
    if (!fits) refuse('invalid_field_link');
  }
  if (answerOf(field.type) === 'choice' && !field.options?.some((option) => option.trim()))
    refuse('option_list_values_invalid');
}

/** Checks what a draft still needs before anyone is asked to sign. */
export function checkReady(spec: Spec, pagesOf: (file: string) => number) {
  checkDraft(spec, pagesOf);
  const signers = signersOf(spec);
  if (!signers.length) refuse('signer_required');
  if (!spec.fields.length || spec.fields.length > 500) refuse('fields_required');
  const signs = (id: string) =>
    spec.fields.some((field) => field.type === 'signature' && field.recipient_id === id && field.required);
  if (signers.some(({ id, role }) => role === 'signer' && !signs(id))) refuse('required_signature_missing');
}

/** Returns a signer's valid answers, including those of linked fields. Refuses missing ones and wrong types. */
export function checkedAnswers(fields: Field[], given: Values): Values {
  const values: Values = {};
  for (const field of fields) {
    if (answerOf(field.type) === 'tick') values[field.id] = given[field.id] === true;
    else values[field.id] = given[field.linked_to || field.id] ?? '';
  }
  for (const field of fields) {
    const value = values[field.id];
    if (!isAsked(field, values)) {
      delete values[field.id];
      continue;
    }
    if (value === '' || value === false) {
      if (field.required) refuse(`required_field:${field.id}`);
      continue;
    }
    if (typeof value === 'string') checkText(field, value.trim());
  }
  return values;
}

export function checkText({ id, type, validation, options, input_policy = {} }: Field, value: string) {
  const { min_length = 0, max_length = 3000, min, max } = input_policy as Record<string, number>;
  const kind = validation && validation !== 'auto' ? validation : type;
  if (kind === 'email' && !isEmail(value)) refuse(`invalid_email:${id}`);
  if (kind === 'phone' && !/^\+?(?:[\s()-]*\d){7,15}[\s()-]*$/.test(value)) refuse(`invalid_phone:${id}`);
  if (kind === 'number' && (value === '' || Number.isNaN(Number(value)))) refuse(`invalid_number:${id}`);
  if (kind === 'date' && Number.isNaN(Date.parse(value))) refuse(`invalid_date:${id}`);
  if (kind === 'israeli_id' && !isIsraeliId(value)) refuse(`invalid_text:${id}`);
  if (options?.length && answerOf(type) === 'choice' && !options.includes(value))
    refuse(`invalid_text:${id}`);
  if (value.length < min_length || value.length > max_length) refuse(`invalid_text:${id}`);
  const isOutside = type === 'number' && ((min && Number(value) < min) || (max && Number(value) > max));
  if (isOutside) refuse(`invalid_number:${id}`);
}

function isIsraeliId(value: string) {
  if (!/^\d{5,9}$/.test(value)) return false;
  const sum = [...value.padStart(9, '0')].reduce((total, digit, at) => {
    const part = Number(digit) * (1 + (at % 2));
    return total + (part > 9 ? part - 9 : part);
  }, 0);
  return sum % 10 === 0;
}
