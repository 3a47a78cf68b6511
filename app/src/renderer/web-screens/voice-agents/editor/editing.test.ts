import { expect, test } from 'vitest';
import { speechOf } from '../../runtime/speech.ts';
import type { VoiceFlowDocument, VoiceFlowStep } from '../records.ts';
import { arrangeFlow } from './arrange-flow.ts';
import { changeWords, flowChanges } from './flow-changes.ts';
import { stepFlowHistory, type FlowHistory } from './flow-history.ts';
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

test('80 edits can be undone; an edit that changes nothing keeps what can be redone', () => {
  const named = (name: string) => ({ ...orders, name });
  let history: FlowHistory = { past: [], present: orders, future: [] };
  for (let edit = 1; edit <= 81; edit++) history = stepFlowHistory(history, named(`${edit}`));
  for (let at = 0; at < 90; at++) history = stepFlowHistory(history, 'undo');
  expect([history.present.name, history.future.length]).toEqual(['1', 80]);

  expect(stepFlowHistory(history, structuredClone(history.present))).toBe(history);
  history = stepFlowHistory(history, 'redo');
  expect([history.present.name, history.past.length, history.future.length]).toEqual(['2', 1, 79]);
  history = stepFlowHistory(history, (now) => ({ ...now, name: `${now.name}b` }));
  expect([history.present.name, history.future]).toEqual(['2b', []]);
  const typed = stepFlowHistory(history, named('2bc'), true);
  expect([stepFlowHistory(typed, 'undo').present.name, typed.past.length]).toEqual(['2', 2]);
});

test('steps are arranged below the one that first leads to them, ends and lost steps last', () => {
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

test('only a connection that can be is made, and a step goes with all that leads to it', () => {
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

test('changes are told by what they concern, not by where it stands', () => {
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
