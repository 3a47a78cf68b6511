import { expect, test } from 'vitest';
import { beginning, takeTurn } from './flow-engine.ts';
import { flow, step } from './flows.ts';
import { readyTemplates } from './ready-templates.ts';
import type { FlowDocument, RunState, Step } from './records.ts';
import { openVoiceStore } from './store.ts';
import { validate } from './validation.ts';

const orders = () =>
  flow({
    ...{ name: 'Orders', language: 'en', purpose: '', greeting: 'Hello!', instructions: '' },
    fields: ['request:Order', 'name:Name', 'phone:Phone number:phone'],
    topics: [['Opening hours', 'From 7 to 7.']],
    success: 'Saved.',
  });

function talk(document: FlowDocument, ...messages: string[]) {
  const saved: RunState['facts'][] = [];
  let state = beginning(document);
  const turns = messages.map((message, at) => {
    const turn = takeTurn({
      ...{ document, state, message, isFirst: !at },
      save: (_, facts) => ({ id: `lead-${saved.push({ ...facts })}`, simulated: true }),
    });
    state = turn.state;
    return turn;
  });
  return { saved, state, turns };
}

test('a call collects what is required, answers a question on the way, and saves after a yes', () => {
  const { saved, state, turns } = talk(
    orders(),
    'I’d like two loaves of rye',
    'What are your opening hours?',
    'My name is Lena Fischer',
    'It’s +972 52-555-0134',
    'Yes, that’s right',
  );
  expect(turns.map(({ speech }) => speech)).toEqual([
    'And the name, please?',
    'From 7 to 7. And the name, please?',
    'And the phone number, please?',
    expect.stringContaining(
      'Order: I’d like two loaves of rye, Name: Lena Fischer, Phone number: +972525550134',
    ),
    'Saved.',
  ]);
  expect(turns[1]!.topic).toBe('topic_1');
  expect(turns[4]!.trace).toEqual({ from: 'confirm', path: ['save', 'end'] });
  expect(saved).toEqual([
    { request: 'I’d like two loaves of rye', name: 'Lena Fischer', phone: '+972525550134' },
  ]);
  expect(state.status).toBe('completed');
  expect(state.evidence.name).toBe('My name is Lena Fischer');
});

test('a no asks again, and nothing is saved; a refused decision changes nothing', () => {
  const until = ['Two loaves of rye please', 'Lena Fischer', '+972525550134'];
  const wrong = talk(orders(), ...until, 'No, that’s wrong');
  expect(wrong.state).toMatchObject({ node: 'confirm', facts: {} });
  const late = talk(orders(), ...until, '#timeout', 'yes');
  expect(late.turns[3]).toMatchObject({ rejected: true, rejection: 'model_timeout' });
  expect([wrong.saved.length, late.saved.length]).toEqual([0, 1]);
});

const change = (id: string, changes: Partial<Step>) => (document: FlowDocument) => ({
  ...document,
  nodes: document.nodes.map((one) => (one.id === id ? { ...one, ...changes } : one)),
});
const add = (key: 'nodes' | 'fields' | 'topics', entry: object) => (document: FlowDocument) =>
  ({ ...document, [key]: [...document[key], entry] }) as FlowDocument;
const to = (...targets: string[]) => targets.map((target) => ({ target, when: '' }));

test.each<[code: string, node: string, change: (document: FlowDocument) => FlowDocument]>([
  [
    'action_not_granted',
    'save',
    (one) => ({ ...one, rules: { ...one.rules!, actions: ['request_callback'] } }),
  ],
  ['missing_exit', 'welcome', change('welcome', { exits: [] })],
  ['unreachable_node', 'lost', add('nodes', step('lost', 'end', '', [0, 0], {}))],
  [
    'every_node_needs_path_to_end',
    'welcome',
    (one) => change('confirm', { exits: to('welcome') })(change('welcome', { exits: to('confirm') })(one)),
  ],
  ['action_requires_confirmation_node', 'save', change('welcome', { exits: to('confirm', 'save') })],
  ['confirmation_must_cover_action_fields', 'save', change('confirm', { required: ['name'] })],
  ['action_needs_handler_receipt_speech_and_one_exit', 'save', change('save', { success_speech: ' ' })],
  ['unknown_required_field', 'welcome', change('welcome', { required: ['gone'] })],
  ['unknown_exit', 'confirm', change('confirm', { exits: to('save', 'gone') })],
  ['duplicate_exit', 'confirm', change('confirm', { exits: to('save', 'save') })],
  ['end_has_exits', 'end', change('end', { exits: to('welcome') })],
  ['start_must_be_conversation', 'confirm', (one) => ({ ...one, start: 'confirm' })],
  ['choice_needs_options', '', add('fields', { key: 'day', label: 'Day', kind: 'choice', choices: [''] })],
  ['duplicate_identifier', 'end', add('nodes', step('end', 'end', '', [0, 0], {}))],
  ['duplicate_topic', '', add('topics', { id: 'topic_2', title: 'opening hours ', answer: '' })],
])('%s is found', (code, node, changed) => {
  const { valid, issues } = validate(changed(orders()));
  expect(valid).toBe(false);
  expect(issues).toContainEqual(expect.objectContaining({ code, node }));
});

test('what is ready is sound, and large enough', () => {
  const work = openVoiceStore().workOf('owner-dana');
  const documents = [
    ...readyTemplates.map(({ document }) => document),
    ...work.profiles.flatMap(({ draft, revisions }) => [draft, ...revisions.map(({ document }) => document)]),
  ];
  for (const document of documents)
    expect([document.name, validate(document).issues]).toEqual([document.name, []]);
  const catering = work.profiles.find(({ id }) => id === 'voice-catering')!.draft;
  expect(catering.nodes).toHaveLength(60);
  expect(catering.knowledge.length).toBeGreaterThan(15_500);
  expect(work.leads.filter(({ run }) => run.mode === 'phone')).toHaveLength(120);
});
