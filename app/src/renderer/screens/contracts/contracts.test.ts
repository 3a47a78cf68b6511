import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { instantOf } from '../../shared/platform-time.ts';
import { plainDate, relative } from './dates.ts';
import { actorName, eventLabel } from './detail/activity.ts';
import { conditionSources, linkSources, setRule, withType } from './editor/field-rules.ts';
import { inReadingOrder } from './editor/reading-order.ts';
import {
  addDocument,
  blankSpec,
  editorErrors,
  newEditor,
  duplicateField,
  removeDocument,
  removeField,
  suggestedFields,
} from './editor/state.ts';
import { codeOf, errorWords } from './errors.ts';
import { moved, placedBox, resized } from './pages/geometry.ts';
import { answers, progress, statusFacts } from './contract-facts.ts';
import { readContract, withoutPeople, type Field, type Recipient, type Spec } from './records.ts';

beforeEach(() => void vi.useFakeTimers({ now: Date.parse('2026-03-10T12:00:00Z') }));
afterEach(() => void vi.useRealTimers());

const person = (id: string, more: Partial<Recipient> = {}): Recipient => ({
  id,
  name: '',
  email: '',
  role: 'signer',
  order: 1,
  ...more,
});
const field = (id: string, more: Partial<Field> = {}): Field => ({
  id,
  document_id: 'paper',
  page: 0,
  recipient_id: 'dana',
  type: 'text',
  label: id,
  required: true,
  x: 0.1,
  y: 0.1,
  width: 0.2,
  height: 0.05,
  ...more,
});
const specWith = (more: Partial<Spec> = {}): Spec => ({
  ...blankSpec('en'),
  title: 'Bread',
  documents: ['paper'],
  recipients: [person('dana')],
  ...more,
});

describe('boxes on a page', () => {
  test.each([
    ['signature', 1, 1, { x: 0.72, y: 0.93, width: 0.28, height: 0.07 }],
    ['checkbox', 0.5, 0.5, { x: 0.5, y: 0.5, width: 0.06, height: 0.07 }],
    ['radio', -1, 0.95, { x: 0, y: 0.82, width: 0.28, height: 0.18 }],
  ])('a %s placed at %d, %d stays on its page', (type, x, y, box) => {
    expect(placedBox(type, x, y)).toEqual(box);
  });

  test('moving ends at the edge, and resizing at the smallest size', () => {
    const box = { x: 0.8, y: 0.1, width: 0.2, height: 0.1 };
    expect(moved(box, 0.005, -0.5)).toEqual({ ...box, y: 0 });
    expect(resized({ ...box, width: 0.012 }, -0.005, 2)).toEqual({ ...box, width: 0.01, height: 0.9 });
  });
});

describe('what keeps a contract from being saved', () => {
  const mailed = { authentication: 'link', email_invitation: true };
  const whatsapp = {
    phone_number_id: '1',
    template_name: 'copy',
    template_language: 'en',
    recipients: ['12'],
  };
  const link = { ...field('l'), type: 'link' as const, url: 'http://a.example' };
  test.each<[string, Partial<Spec>]>([
    ['', {}],
    ['title_required', { title: ' ' }],
    ['documents_required', { documents: [] }],
    ['recipients_required', { recipients: [] }],
    ['duplicate_or_unnamed_recipient', { signing_options: mailed }],
    ['invalid_email', { signing_options: mailed, recipients: [person('a', { name: 'Dana' })] }],
    ['duplicate_or_unnamed_recipient', { recipients: [person('a', { role: 'cc' })] }],
    ['invalid_email', { recipients: [person('a', { name: 'Dana', email: 'dana@mill' })] }],
    [
      'duplicate_or_unnamed_recipient',
      { recipients: [person('a', { email: 'a@mill.example' }), person('b', { email: ' A@mill.example ' })] },
    ],
    ['field_review_required', { fields: [field('a', { review_status: 'pending' })] }],
    ['invalid_delivery_settings', { delivery_settings: { copy_emails: ['nobody'] } }],
    ['invalid_delivery_settings', { delivery_settings: { copy_emails: [], whatsapp } }],
    ['annotation_invalid', { annotations: [link] }],
  ])('"%s" for %j', (code, more) => {
    expect(editorErrors(specWith(more))).toBe(code);
  });
});

describe('documents and their fields', () => {
  const paper = { id: 'paper', name: 'Bread.v2.pdf', pages: 1, kind: '' };

  test('the first document names the contract; one goes only with all that depends on it', () => {
    const editor = newEditor('w', 'new', { ...blankSpec('xx'), recipients: [person('dana')] });
    expect(editor.spec.language).toBe('en');
    addDocument(editor, paper);
    addDocument(editor, { ...paper, id: 'second' });
    expect([editor.spec.title, editor.spec.documents]).toEqual(['Bread.v2', ['paper', 'second']]);

    editor.spec.fields = [field('a'), field('b', { document_id: 'second', linked_to: 'a' })];
    editor.spec.annotations = [{ ...field('logo'), type: 'image' }];
    expect(removeDocument(editor, 'paper')).toBe('field_has_dependents');
    expect(removeDocument(editor, 'second')).toBe('');
    expect(removeDocument(editor, 'paper')).toBe('');
    expect(editor.spec).toMatchObject({ documents: [], fields: [], annotations: [] });
  });

  test('a copy of a field has an answer of its own, and a field that others follow stays', () => {
    const editor = newEditor('w', 'new', specWith({ fields: [field('a'), field('b', { linked_to: 'a' })] }));
    const [a, b] = editor.spec.fields;
    duplicateField(editor, b!);
    const copy = editor.spec.fields.at(-1)!;
    expect([copy.linked_to, copy.id === editor.selected, copy.y > b!.y]).toEqual([undefined, true, true]);
    expect([removeField(editor, a!), removeField(editor, b!), removeField(editor, a!)]).toEqual([
      'field_has_dependents',
      '',
      '',
    ]);
    expect(editor.spec.fields).toEqual([copy]);
  });

  test('a detected field gets an id and a recipient that exist, and none for a document that went', () => {
    const editor = newEditor('w', 'new', specWith({ fields: [field('a')] }), [paper]);
    const found = [{ id: 'a', recipient_id: 'nobody', required: false }, { id: 'b' }];
    const added = suggestedFields(editor, 'paper', 2, found);
    expect(added[0]).toMatchObject({
      recipient_id: 'dana',
      required: false,
      page: 2,
      review_status: 'pending',
    });
    expect([added[0]!.id === 'a', added[1]!.id]).toEqual([false, 'b']);
    expect(suggestedFields(editor, 'gone', 0, found)).toEqual([]);
  });

  test('a new type keeps only what it knows; a rule without a value is none', () => {
    const one = field('a', { validation: 'email', input_policy: { min_length: 3 }, options: ['Red'] });
    expect(withType(one, 'number')).toMatchObject({ input_policy: {}, validation: 'auto', options: [] });
    expect(withType(one, 'select')).toMatchObject({ options: ['Red'] });
    expect(withType(field('b'), 'radio').options).toEqual(['Option 1', 'Option 2']);
    setRule(one, 'max_length', 9);
    setRule(one, 'min_length', '');
    expect(one.input_policy).toEqual({ max_length: 9 });
  });

  test('an answer is shared only by independent fields of one kind', () => {
    const spec = specWith({
      fields: [
        field('low', { y: 0.9 }),
        field('checked', { validation: 'identity' }),
        field('linked', { linked_to: 'low' }),
        field('hidden', { condition: { field_id: 'low', equals: 'x' } }),
        field('other', { recipient_id: 'ben' }),
        field('top', { y: 0 }),
      ],
    });
    const ids = (fields: Field[]) => fields.map(({ id }) => id);
    const [low] = spec.fields;
    expect(ids(linkSources(spec, low!))).toEqual(['top']);
    expect(linkSources(spec, spec.fields[3]!)).toEqual([]);
    expect(ids(conditionSources(spec, low!))).toEqual(['checked', 'linked', 'top']);
    expect(ids(inReadingOrder(spec)).at(0)).toBe('top');
  });
});

describe('what a contract says', () => {
  const contract = (more: object) => readContract({ id: 'c', status: 'sent', spec: specWith(), ...more });
  const dana = { signer_name: 'Dana', at: '2026-03-09T10:00:00', values: { a: 'x' } };

  test('one signer is named, several are counted, and who only gets a copy is none', () => {
    const recipients = [person('dana', { name: 'Dana' }), person('copy', { role: 'cc', name: 'Ben' })];
    expect(statusFacts(contract({ spec: specWith({ recipients }) })).lines[0]).toBe(
      'Waiting for Dana to sign.',
    );
    const two = specWith({ recipients: [...recipients, person('tal')] });
    const signed = contract({ spec: two, signatures: { dana } });
    expect(statusFacts(signed).lines[0]).toBe('1 of 2 have signed.');
    expect(progress(signed)).toMatchObject({ opened: true, signed: 1, total: 2, signedAt: dana.at });
    expect(statusFacts(contract({ status: 'strange' }))).toMatchObject({ tone: 'wait', lines: [] });
  });

  test('a signer’s own answers count before those filled in ahead, without the fields that were not asked', () => {
    const fields = [
      field('b', { type: 'checkbox', y: 0 }),
      field('a', { y: 0.5 }),
      field('c', { condition: { field_id: 'a', equals: 'y' } }),
    ];
    const spec = specWith({ fields, prefill: { a: 'old', b: true } });
    const rows = (more: object) =>
      answers(contract({ spec, ...more }), person('dana')).rows.map(({ id, text }) => [id, text]);
    expect(rows({})).toEqual([
      ['b', ''],
      ['a', 'old'],
    ]);
    expect(rows({ signatures: { dana } })).toEqual([['a', 'x']]);
  });

  test('nothing of a customer goes on into another contract', () => {
    const spec = specWith({
      recipients: [person('a', { name: 'Dana', email: 'd@a.example' })],
      prefill: { a: 1 },
      delivery_settings: {
        copy_emails: ['d@a.example'],
        whatsapp: {
          ...{ phone_number_id: '1', template_name: 'copy', template_language: 'en' },
          recipients: ['+972 52 555 01 33'],
        },
      },
    });
    expect(JSON.stringify(withoutPeople(spec))).not.toMatch(/Dana|d@a|"a":1|0133|01 33/);
  });

  test('an event is named by what it was about, and by whom', () => {
    const event = { kind: 'delivery_failed', at: '', actor: '', detail: { delivery_id: 'd' } };
    const { deliveries } = contract({ deliveries: [{ id: 'd', kind: 'invite' }] });
    expect(eventLabel({ deliveries }, event)).toBe('Invitation: Failed');
    expect(eventLabel({ deliveries: [] }, { ...event, kind: 'finalization_done' })).toBe(
      'Finalize signed files: Done',
    );
    expect(eventLabel({ deliveries: [] }, { ...event, kind: 'delivery_lost' })).toBe('delivery_lost');
    expect(actorName(contract({}), '0B1C2D3E-0000-4000-8000-000000000000')).toBe('Your team');
  });
});

test.each([
  ['2026-03-01', '2026-03-01T00:00:00.000Z'],
  ['2026-03-01T10:00:00', '2026-03-01T10:00:00.000Z'],
  ['2026-03-01T10:00:00+0200', '2026-03-01T08:00:00.000Z'],
  ['soon', undefined],
])('the platform’s time %s is %s', (text, expected) => {
  expect(instantOf(text)?.toISOString()).toBe(expected);
});

test('an age is told in whole units, and a date as it was given', () => {
  expect(['2026-03-10T12:59:00', '2026-03-10T13:00:00', '2026-03-09T00:00:00'].map(relative)).toEqual([
    'in 59 minutes',
    'in 1 hour',
    'yesterday',
  ]);
  expect(['2026-03-01', '01/03/2026'].map(plainDate)).toEqual(['March 1, 2026', '01/03/2026']);
});

test.each([
  ["Error invoking remote method 'create:call': Error: invalid_csv [qv:400:]", 'The CSV is invalid.'],
  ['required_field:f-1', 'Complete this field.'],
  ['invalid_checkbox:3:Paid', 'Row 3, “Paid”'],
  ['', 'The action could not be completed. Retry'],
  ['fetch failed [qv:0:network]', 'internet'],
  ['Internal Server Error [qv:500:]', 'having trouble right now'],
  ['The customer has left the business. [qv:409:]', 'The customer has left the business.'],
])('"%s" is told as "%s"', (message, sentence) => {
  expect(errorWords(new Error(message))).toContain(sentence);
  expect(errorWords(message)).toContain(sentence);
  expect(codeOf(undefined)).toBe('');
});
