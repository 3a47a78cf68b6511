import { afterEach, beforeEach, expect, test, vi } from 'vitest';

const reportError = vi.fn();

/** Each test begins without an open agent and without listeners. */
const freshPlace = () => import('./index.ts');

beforeEach(() => {
  vi.resetModules();
  vi.stubGlobal('reportError', reportError.mockReset());
});
afterEach(() => vi.unstubAllGlobals());

type Place = Awaited<ReturnType<typeof freshPlace>>;
const scopes = ['business', 'agent', 'conversation'] as const;

test.each<[string, (place: Place) => void, string[]]>([
  [
    'a new conversation gets its id',
    (p) => p.rename({ agentId: 'ben', from: '', to: 'c1' }),
    ['business', 'agent', 'conversation'],
  ],
  ['the same place is opened again', (p) => p.moveTo('ben'), ['business', 'agent']],
  ['another conversation opens', (p) => p.moveTo('ben', 'c2'), ['business', 'agent']],
  ['the owner goes to another agent and back', (p) => [p.moveTo('iris'), p.moveTo('ben')], ['business']],
  ['another business opens', (p) => p.moveToBusiness(() => {}), []],
])('which visits go on when %s, and with them what was kept', async (_, move, lasting) => {
  const p = await freshPlace();
  p.moveTo('ben');
  const visits = scopes.map((scope) => {
    const kept = p.stateOfVisit(scope, (): string[] => []);
    return { scope, here: p.stillHere(scope), kept, held: kept() };
  });

  move(p);

  for (const { scope, here, kept, held } of visits) {
    held.push('written late');
    expect(here(), scope).toBe(lasting.includes(scope));
    expect(kept(), scope).toEqual(lasting.includes(scope) ? ['written late'] : []);
  }
});

test('listeners see the old place when it is left and the new one after; one that fails stops nothing', async () => {
  const {
    beginConversation,
    conversationKey,
    isOpen,
    moveTo,
    moveToBusiness,
    onPlace,
    onRenamed,
    place,
    rename,
  } = await freshPlace();
  moveTo('ben', 'c1');
  const heard: string[] = [];
  onPlace('left', () => {
    throw new Error('broken listener');
  });
  for (const event of ['left', 'entered', 'named', 'business'] as const) {
    onPlace(event, () => heard.push(`${event} ${place.agentId}/${place.conversationId}`));
  }

  moveTo('iris');
  beginConversation();
  const begun = conversationKey();
  beginConversation();
  const named = { agentId: 'iris', from: begun, to: 'c2' };
  onRenamed(({ from, to }) => heard.push(`${from === begun ? 'begun' : from} is ${to}`));
  rename(named);
  rename({ agentId: 'iris', from: 'begun:elsewhere', to: 'c9' });
  expect([isOpen('iris', 'c2'), isOpen('iris', ''), isOpen('ben', 'c2')]).toEqual([true, false, false]);
  moveToBusiness(() => heard.push(`opened ${place.agentId}`));

  expect(heard).toEqual([
    'left ben/c1',
    'entered iris/',
    'named iris/',
    'begun is c2',
    'named iris/c2',
    'begun:elsewhere is c9',
    'left iris/c2',
    'opened iris',
    'business /',
    'entered /',
  ]);
  expect(reportError).toHaveBeenCalledTimes(2);
});

test('steps are painted in the fixed order, past one that fails, and have one owner each', async () => {
  const { whenOpened } = await freshPlace();
  const painted: string[] = [];
  const broken = new Error('broken step');
  whenOpened.fill('liveRun', () => painted.push('liveRun'));
  whenOpened.fill('plan', () => {
    throw broken;
  });
  whenOpened.fill('messages', () => painted.push('messages'));

  whenOpened.run({});

  expect(painted).toEqual(['messages', 'liveRun']);
  expect(reportError.mock.calls).toEqual([[broken]]);
  expect(() => whenOpened.fill('messages', () => {})).toThrow('filled twice');
});
