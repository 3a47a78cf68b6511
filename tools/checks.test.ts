import { expect, test, vi } from 'vitest';
import { testsTouchedBy } from './changed-tests.mjs';
import { withSecondRun } from './second-run.mjs';

const imports = new Map([
  ['app/src/shared/cut.test.ts', ['app/src/shared/cut.ts']],
  ['app/src/runs/follow.ts', ['app/src/shared/cut.ts']],
  ['app/src/runs/follow.test.ts', ['app/src/runs/follow.ts']],
  ['tests/chat/chat.journey.ts', []],
  ['tests/chat/cards.journey.ts', ['tests/support/cards.ts']],
  ['tests/panels/background-tasks.journey.ts', ['app/src/shared/cut.ts']],
  ['tests/panels/waiting.journey.ts', ['tests/support/cards.ts']],
]);

test.each([
  ['app/src/shared/cut.ts', ['follow.test', 'cut.test', 'chat.journey']],
  ['app/src/runs/follow.ts', ['follow.test', 'cards.journey', 'chat.journey']],
  ['app/src/runs/follow.test.ts', ['follow.test']],
  ['app/src/renderer/main-window/chat/cards/cards.css', ['cards.journey']],
  ['app/src/renderer/main-window/panels/new/index.ts', ['background-tasks.journey', 'waiting.journey']],
  ['practice-platform/background-tasks/area.ts', ['background-tasks.journey']],
  ['tests/support/cards.ts', ['cards.journey', 'waiting.journey']],
  ['tests/chat/removed.journey.ts', []],
  ['README.md', []],
])('a change of %s touches %j', (file, touched) => {
  const names = testsTouchedBy([file], imports).map((path) => path.replace(/^.*\/|\.ts$/g, ''));
  expect(names).toEqual(touched);
});

const file = 'a.journey.ts';
const late = 'Test timed out in 60000ms.';
const failure = (title: string | undefined, what: string) => ({ file, title, where: title ?? file, what });
const result = (states: Record<string, string>, ...failures: object[]) => ({
  tests: Object.entries(states).map(([title, state]) => ({ file, title, state })),
  failures,
  told: [],
});

test('only what ran out of time and had no wrong result is run again, and the summary names it', async () => {
  const wrong = [
    failure('polled', 'expected 1 to be 2'),
    failure('waited', 'locator.click: Timeout 10000ms exceeded.'),
    failure('both', late),
    failure('both', 'uncaught failures of the page'),
  ];
  const states = { fine: 'passed', slow: 'failed', polled: 'failed', waited: 'failed', both: 'failed' };
  const runAlone = vi.fn(async () => result({ fine: 'skipped', slow: 'passed' }));
  const after = await withSecondRun(result(states, failure('slow', late), ...wrong), runAlone);
  expect(runAlone.mock.calls).toEqual([[file, ['slow']]]);
  expect(after.failures).toEqual(wrong);
  expect(after.tests.filter(({ state }: { state: string }) => state === 'passed')).toHaveLength(2);
  expect(after.told).toEqual(['Ran out of time, and passed when run alone: slow']);
});

test('the tests of a hook that ran out of time fail unless they pass the second time', async () => {
  const first = result({ one: 'skipped' }, failure(undefined, 'The practice desktop did not start'));
  const failuresAfter = async (second: object) => (await withSecondRun(first, async () => second)).failures;
  expect(await failuresAfter(result({ one: 'passed' }))).toEqual([]);
  expect(await failuresAfter(result({ one: 'skipped' }))).toEqual(first.failures);
  expect(await failuresAfter(result({ one: 'failed' }, failure('one', late)))).toEqual([
    failure('one', late),
  ]);
});
