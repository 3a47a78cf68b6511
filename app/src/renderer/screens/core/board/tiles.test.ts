import { expect, test } from 'vitest';
import { newCard, type Card } from './card.ts';
import { headOf, isMoving, tilesOf } from './tiles.ts';

const card = (id: string, state: string, more = {}): Card =>
  newCard({
    id,
    who: id,
    run: `run ${id}`,
    state,
    name: 'Omar - Marketing',
    goal: 'A film',
    ...more,
  } as Card);
const plan = {
  at: 1,
  text: '',
  step: '',
  hasTeam: true,
  parts: [{ title: 'Posts for spring', kind: 'social' }],
};
const nothing = {
  cards: [] as Card[],
  runs: new Set(['core']),
  waiting: [],
  plan: undefined,
  kinds: new Map(),
  system: undefined,
  memberOf: () => undefined,
  productsOf: () => [],
};
const told = (more: Partial<Parameters<typeof tilesOf>[0]>) => {
  const tiles = tilesOf({ ...nothing, ...more });
  return [headOf(tiles, more.plan), isMoving(tiles), ...tiles.map(({ id, state }) => `${id}: ${state}`)];
};

test('the plan is shown until agents work on it', () => {
  expect(told({ plan })).toEqual(['The plan', true, 'part 0: queued']);
  expect(told({ cards: [card('a', 'working')], plan: { ...plan, hasTeam: false, parts: [] } })).toEqual([
    'Your agents are at work',
    true,
    'a: working',
  ]);
});

test('a request of the Core has its own tile, an agent’s request shows on the agent’s tile', () => {
  const waiting = [
    { id: '1', run_id: 'core' },
    { id: '2', run_id: 'run a' },
    { id: '3', run_id: 'elsewhere' },
  ];
  expect(told({ cards: [card('a', 'done')], waiting })).toEqual([
    'Waiting for you',
    true,
    'own 1: waiting',
    'a: waiting',
  ]);
});

test('at the end the title says how many pieces succeeded', () => {
  expect(told({ cards: [card('a', 'done'), card('b', 'done')] })).toEqual([
    'All done',
    false,
    'a: done',
    'b: done',
  ]);
  expect(told({ cards: [card('a', 'done'), card('b', 'cancelled')] })).toEqual([
    'Done 1/2',
    false,
    'a: done',
    'b: failed',
  ]);
});
