// Decides which forms may be filled with test values: very few. For all others, returns the gravest reason against it.
import { isCommitLabel, isDestructiveLabel, isPaymentField, isSecretField } from './safety.ts';

export interface FillField {
  type: string;
  name?: string;
  label?: string;
  autocomplete?: string;
  disabled?: boolean;
  readonly?: boolean;
  value_sample?: string;
  checked?: boolean;
}

export interface FormDescription {
  name: string;
  is_form_element: boolean;
  loose: boolean;
  method: string;
  target: string;
  fields: FillField[];
  has_submit: boolean;
  submit_label: string;
  /** Whether submitting the empty form was tried before and sent a request, which was refused. */
  submit_observed_xhr: boolean;
  cross_origin_action: boolean;
  password_on_screen: boolean;
  frame_cross_origin: boolean;
  service_worker: boolean;
  websocket_seen: boolean;
}

interface FillContext {
  sealed: boolean;
  canary: boolean;
  guard: boolean;
}

type FillVerdict = { ok: true; fillable: number } | { ok: false; reason: string };

const SIGNS_IN = /log ?in|sign ?in|התחבר|כניסה/i;
const ONE_TIME_CODE = /\b(?:otp|2fa|mfa|totp)\b|verification code/i;
const REMOVES = /(?<![\p{L}\p{N}])(?:delete|remove|מחק|מחיקה|הסר)(?![\p{L}\p{N}])/iu;
const NEVER_FILLED = /^(?:hidden|file|image|submit|button|reset|range|password)$/;

const namesOf = ({ name, label, autocomplete }: FillField) => [name, label, autocomplete].join(' ');

export function mayFillForm(form: FormDescription, { sealed, canary, guard }: FillContext): FillVerdict {
  const { fields, method, target, submit_label } = form;
  const fillable = fields.filter(
    (field) =>
      !field.disabled &&
      !field.readonly &&
      !NEVER_FILLED.test(field.type) &&
      !isSecretField(namesOf(field)) &&
      !isPaymentField(namesOf(field)),
  );
  const holding = fillable.filter(({ value_sample, checked }) => value_sample?.trim() || checked).length;
  const isDestructive =
    (isDestructiveLabel(submit_label) && !isCommitLabel(submit_label)) || REMOVES.test(submit_label);
  const refusals: [isSo: boolean, reason: string][] = [
    [!sealed, 'no-seal'],
    [!canary, 'no-canary'],
    [!guard, 'no-guard'],
    [!form.is_form_element, form.loose ? 'loose-container' : 'not-a-form-element'],
    [
      fields.some(({ type }) => type === 'password') || SIGNS_IN.test(`${form.name} ${submit_label}`),
      'login',
    ],
    [form.password_on_screen, 'password-on-screen'],
    [fields.some((field) => isPaymentField(namesOf(field))), 'payment'],
    [fields.some(({ name = '', label = '' }) => ONE_TIME_CODE.test(`${name} ${label}`)), 'otp'],
    [form.frame_cross_origin, 'cross-origin-frame'],
    [form.service_worker, 'service-worker'],
    [form.websocket_seen, 'websocket-open'],
    [target !== '' && target !== '_self', 'target'],
    [form.cross_origin_action, 'cross-origin-action'],
    [!method || method === 'get', 'get-method'],
    [isDestructive, 'destructive'],
    [!form.has_submit, 'no-submit'],
    [!form.submit_observed_xhr, 'submit-path-unobserved'],
    [fillable.length < 2, 'too-few-fields'],
    // the fields already have values, so the form edits a record, and some forms save each change at once
    [holding >= Math.max(2, Math.ceil(fillable.length / 2)), 'edit-form'],
  ];
  const refusal = refusals.find(([isSo]) => isSo);
  return refusal ? { ok: false, reason: refusal[1] } : { ok: true, fillable: fillable.length };
}
