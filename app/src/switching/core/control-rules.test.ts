import { expect, test } from 'vitest';
import { inTurn, mayClick } from './control-rules.ts';
import { mayFillForm, type FormDescription } from './fill-rules.ts';

const control = (label: string, kind = 'button', more = {}) => ({ label, kind, high_stakes: false, ...more });

test('controls that may change something are tried last, those that sign out never, and without a seal only reading ones', () => {
  const all = [
    control('Delete'),
    control('Save', 'submit'),
    control('Filter'),
    control('Sign out'),
    control('Details', 'tab'),
    control('יציאה', 'menu'),
    control('', 'action', { inferred: true }),
    control('More', 'toggle'),
  ];
  const labels = (list: { label: string }[]) => list.map(({ label }) => label);
  expect(labels(inTurn(all, true).tried)).toEqual(['Details', 'More', 'Filter', '', 'Delete', 'Save']);
  const { tried, refused } = inTurn(all, false);
  expect(labels(tried)).toEqual(['Details', 'More', 'Filter']);
  expect(labels(refused)).toEqual(['Delete', 'Save', '']);
  expect(mayClick(control('Filter', 'button', { disabled: true }), true)).toEqual({
    ok: false,
    reason: 'disabled',
  });
});

const text = (name: string, more = {}) => ({ type: 'text', name, label: name, ...more });
const form: FormDescription = {
  name: 'customer',
  is_form_element: true,
  loose: false,
  method: 'post',
  target: '',
  fields: [text('name'), text('town'), text('street'), text('note')],
  has_submit: true,
  submit_label: 'Save',
  submit_observed_xhr: true,
  cross_origin_action: false,
  password_on_screen: false,
  frame_cross_origin: false,
  service_worker: false,
  websocket_seen: false,
};
const proven = { sealed: true, canary: true, guard: true };

test.for<[reason: string, change: Partial<FormDescription>, context?: Partial<typeof proven>]>([
  ['no-seal', {}, { sealed: false }],
  ['no-canary', {}, { canary: false }],
  ['loose-container', { is_form_element: false, loose: true }],
  ['login', { fields: [text('user'), { type: 'password' }], password_on_screen: true }],
  ['login', { submit_label: 'כניסה' }],
  ['password-on-screen', { password_on_screen: true, fields: [text('cardnumber')] }],
  ['payment', { fields: [text('name'), text('cardnumber'), text('otp')] }],
  ['otp', { fields: [text('name'), text('otp')] }],
  ['websocket-open', { websocket_seen: true, target: '_blank' }],
  ['get-method', { method: 'get' }],
  ['destructive', { submit_label: 'Confirm delete' }],
  ['destructive', { submit_label: 'אישור מחיקה' }],
  ['submit-path-unobserved', { submit_observed_xhr: false }],
  ['too-few-fields', { fields: [text('name'), { type: 'hidden' }] }],
  [
    'edit-form',
    {
      fields: [
        text('name', { value_sample: 'Dana' }),
        text('town', { value_sample: 'Haifa' }),
        text('a'),
        text('b'),
      ],
    },
  ],
])('a form is refused with the most serious reason: %s', ([reason, change, context]) => {
  expect(mayFillForm({ ...form, ...change }, { ...proven, ...context })).toEqual({ ok: false, reason });
});

test('a new record that is sent by script may be filled', () => {
  expect(mayFillForm(form, proven)).toEqual({ ok: true, fillable: 4 });
});
