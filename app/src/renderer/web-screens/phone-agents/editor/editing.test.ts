import { expect, test } from 'vitest';
import { speechOf } from '../../runtime/speech.ts';
import type { VoiceAgentProfile, VoiceFlowDocument, VoiceFlowStep } from '../records.ts';
import {
  editFlow,
  followList,
  isEdited,
  needsCheck,
  openAgent,
  redo,
  undo,
  type AgentDraft,
} from './agent-draft.ts';
import { arrangeFlow } from './arrange-flow.ts';
import { changeWords, flowChanges } from './flow-changes.ts';
import { afterPublishing, shownFirst } from './releases.ts';
import { changeKind, connectSteps, deleteStep, newStep } from './step-edits.ts';

const { say } = speechOf('en');

const step = (id: string, targets: string[] = [], own: Partial<VoiceFlowStep> = {}): VoiceFlowStep => ({
  ...{ id, title: id.toUpperCase(), kind: 'conversation', instructions: '', required: [], action: '' },
  ...{ success_speech: '', x: 0, y: 0, exits: targets.map((target) => ({ target, when: 'Done' })) },
  ...own,
});

const flow = (...nodes: VoiceFlowStep[]) =>
  ({ name: 'Orders', start: 'start', nodes, fields: [], topics: [] }) as unknown as VoiceFlowDocument;

const orders = flow(
  step('start', ['a', 'end']),
  step('a', ['b']),
  step('b', ['end']),
  step('end', [], { kind: 'end' }),
);

const profile: VoiceAgentProfile = {
  ...{
    id: 'agent',
    business_id: 'b',
    name: 'Orders',
    version: 3,
    enabled: true,
    draft: orders,
    published_id: '',
  },
};
const opened = openAgent(profile);
const named = (name: string) => ({ ...orders, name });

test('80 edits can be undone; an edit that changes nothing keeps what can be redone', () => {
  let now = opened;
  for (let edit = 1; edit <= 81; edit++) now = editFlow(now, named(`${edit}`));
  for (let at = 0; at < 90; at++) now = undo(now);
  expect([now.flow.present.name, now.flow.future.length]).toEqual(['1', 80]);

  expect(editFlow(now, structuredClone(now.flow.present))).toBe(now);
  now = redo(now);
  expect([now.flow.present.name, now.flow.past.length, now.flow.future.length]).toEqual(['2', 1, 79]);
  now = editFlow(now, (flow) => ({ ...flow, name: `${flow.name}b` }));
  expect([now.flow.present.name, now.flow.future]).toEqual(['2b', []]);
  const typed = editFlow(now, named('2bc'), true);
  expect([undo(typed).flow.present.name, typed.flow.past.length]).toEqual(['2', 2]);
});

const edited = editFlow(opened, named('Mine'));
const paused = { ...opened, enabled: false };

test.each<[string, AgentDraft, isEdited: boolean, needsCheck: boolean]>([
  ['as it was opened', opened, false, true],
  ['edited', edited, true, true],
  ['edited back', editFlow(edited, structuredClone(orders)), false, true],
  ['only paused, which no check may hold up', paused, true, false],
  ['paused with a new flow', { ...edited, enabled: false }, true, true],
])('an agent that is %s: is it edited, and is its flow checked before it is saved?', (_, now, ...told) => {
  expect([isEdited(now), needsCheck(now)]).toEqual(told);
});

const theirs = { ...profile, version: 4, draft: named('Theirs') };

test.each<[string, AgentDraft, VoiceAgentProfile, name: string, version: number]>([
  ['an older one', opened, { ...theirs, version: 2 }, 'Orders', 3],
  ['a newer one', opened, theirs, 'Theirs', 4],
  ['a newer one, and something is edited', edited, theirs, 'Mine', 3],
  ['what was saved and never answered', edited, { ...theirs, draft: named('Mine') }, 'Mine', 4],
])(
  'when the list holds %s, the editor takes newer versions but keeps unsaved edits',
  (_, before, listed, name, version) => {
    const now = followList(before, listed);
    expect([now.flow.present.name, now.profile.version]).toEqual([name, version]);
  },
);

test('the live revision is shown first, and a newly published one is added at the head of the list', () => {
  const [newest, live] = ['r2', 'r1'].map((id) => ({ id, created_at: '' }));
  const all = [newest!, live!];
  const first = ['r1', 'gone', ''].map((published_id) => shownFirst(all, { ...profile, published_id })?.id);
  expect([...first, shownFirst([], profile)]).toEqual(['r1', 'r2', 'r2', undefined]);
  const now = afterPublishing({ all }, { ...profile, published_id: 'r3' });
  expect([now.all.map(({ id }) => id), now.shown!.document]).toEqual([['r3', 'r2', 'r1'], orders]);
});

test('steps are arranged below the one that first leads to them, with end steps and unreachable ones last', () => {
  const places = ({ nodes }: VoiceFlowDocument) => nodes.map(({ id, x, y }) => `${id} ${x},${y}`);
  const lost = { ...orders, nodes: [...orders.nodes, step('lost')] };
  expect(places(arrangeFlow(lost))).toEqual([
    'start 50,50',
    'a 50,240',
    'b 50,430',
    'end 50,620',
    'lost 50,810',
  ]);
  expect(places(arrangeFlow({ ...flow(step('a')), start: 'gone' }))).toEqual(['a 50,430']);
});

test('impossible connections are refused, and deleting a step removes the connections to it', () => {
  const connect = (source: string, target: string) => connectSteps(orders, source, target, 'Then');
  for (const [source, target] of [
    ['a', 'a'],
    ['a', 'b'],
    ['end', 'a'],
    ['a', 'gone'],
  ] as const)
    expect(connect(source, target)).toBe(orders);
  expect(connect('a', 'end').nodes[1]!.exits).toEqual([
    { target: 'b', when: 'Done' },
    { target: 'end', when: 'Then' },
  ]);
  expect(deleteStep(orders, 'end').nodes.map(({ exits }) => exits.length)).toEqual([1, 1, 0]);

  const action = changeKind(orders, 'a', 'action').nodes[1]!;
  expect([action.action, action.exits.length]).toEqual(['save_lead', 1]);
  const end = changeKind(orders, 'a', 'end').nodes[1]!;
  expect([end.action, end.exits]).toEqual(['', []]);
  expect(newStep(flow(step('a'), step('b'), step('c')), 'New', 7)).toMatchObject({
    id: 'step_7',
    x: 350,
    y: 300,
  });
});

test('changes are listed by the step or field they concern, not by its position', () => {
  const field = { key: 'day', label: 'Pickup day', kind: 'text' as const, choices: [] };
  const before = { ...orders, fields: [field] };
  const moved = {
    ...step('a', ['b']),
    title: 'Pickup',
    x: 5,
    exits: [{ target: 'b', when: 'Known', requires_details: false }],
  };
  const after = {
    ...flow(step('b', ['end']), moved, ...orders.nodes.filter(({ id }) => !['a', 'b'].includes(id))),
  };
  const words = changeWords(before, after, say);
  expect(
    flowChanges(before, after).map(({ path, before: old, after: now }) => [
      words.pathOf(path),
      words.valueOf(old),
      words.valueOf(now),
    ]),
  ).toEqual([
    ['Steps / Pickup / Title', 'A', 'Pickup'],
    ['Steps / Pickup / Horizontal position', '0', '5'],
    ['Steps / Pickup / Transitions', 'B — Done (Details required)', 'B — Known (Details not required)'],
    ['Fields / day', 'key: day\nlabel: Pickup day\nType: text\nchoices: ', '—'],
  ]);
  expect(flowChanges(before, { ...before, nodes: before.nodes.toReversed() })).toEqual([]);
  expect(flowChanges(undefined, after)).toEqual([{ path: ['new'], before: '', after: 'Orders' }]);
});
