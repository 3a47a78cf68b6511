import { expect, onTestFinished, test, vi } from 'vitest';
import { burstParts, describeVersion, groupVersions, versionSentence } from './saved-versions.ts';
import { dayTitle } from './timeline.ts';

const outside = { external: true };

test.each([
  ['', { kind: 'plain', target: '' }],
  ['⏪ The app before', { kind: 'backup', target: '' }],
  ['MCP before file write: pages/Home.v2.jsx', { kind: 'page', target: 'Home.v2', ...outside }],
  ['MCP before file patch: assets/logo.PNG', { kind: 'image', target: 'logo.PNG', ...outside }],
  ['MCP before file restore: Layout.jsx', { kind: 'component', target: 'Layout', ...outside }],
  ['MCP before file write: entities/Order.json', { kind: 'table', target: 'Order', ...outside }],
  ['MCP before file write: cron/daily.js', { kind: 'function', target: 'daily', ...outside }],
  ['MCP before file write: media/intro.mp4', { kind: 'file', target: 'intro.mp4', ...outside }],
  ['MCP before file write', { kind: 'file', target: '', ...outside }],
  ['MCP before file rename: a to b', { kind: 'rename', target: '', ...outside }],
  ['MCP before entity schema create: Orders', { kind: 'tableNew', target: 'Orders', ...outside }],
  ['MCP before record mutation', { kind: 'records', target: '', ...outside }],
  ['MCP before record mutations', { kind: 'external', target: '', ...outside }],
  [
    'MCP before change set apply: new colors',
    { kind: 'changes', target: '', note: 'new colors', ...outside },
  ],
  ['MCP before AI update of Home', { kind: 'ai', target: '', ...outside }],
  ['mcp before AI update', { kind: 'request', target: 'mcp before AI update' }],
  ['BEFORE unpublishing it', { kind: 'unpublish', target: '' }],
  ['Before a platform fix: x', { kind: 'platformFix', target: '' }],
])('the line "%s"', (line, description) => expect(describeVersion(line)).toEqual(description));

test.each([
  ['**Done.** The page thanks the customer. More.', 'Done. The page thanks the customer.'],
  ['\n# Two  words\nthen more', 'Two words'],
  ['Costs 3.50 a month and is ready. Yes', 'Costs 3.50 a month and is ready.'],
  ['See it<br>and the rest', 'See it'],
  [`${'word '.repeat(40)}`, `${'word '.repeat(28).slice(0, 139)}…`],
])('the sentence of %j', (text, sentence) => expect(versionSentence(text)).toBe(sentence));

const snap = (seconds: number | '', summary: string, id = `${seconds}`) => ({
  id,
  timestamp: `${seconds}`,
  summary,
});
const toDate = (seconds: string) => (seconds ? new Date(Number(seconds) * 1000) : null);
const file = 'MCP before file write: pages/A.jsx';

test('neighbouring outside changes are one entry; a request, a gap or a missing time ends it', () => {
  const keys = (...versions: ReturnType<typeof snap>[]) =>
    groupVersions(versions, toDate).map(({ items }) => items.length);
  expect(keys(...Array.from({ length: 12 }, (_, at) => snap(5000 - at * 100, file)))).toEqual([12]);
  expect(keys(snap(500, file), snap(350, file), snap(199, file))).toEqual([2, 1]);
  expect(keys(snap(500, file), snap(495, 'A request'), snap(490, file))).toEqual([1, 1, 1]);
  expect(keys(snap(500, file), snap('', file), snap(490, file))).toEqual([1, 1, 1]);
});

test('a run names what it touched, each once', () => {
  const lines = ['pages/A.jsx', 'pages/A.jsx', 'pages/B.jsx', 'logo.png', 'data.csv'].map((path, at) =>
    snap(100 - at, `MCP before file write: ${path}`),
  );
  const [run] = groupVersions([...lines, snap(90, 'MCP before record mutation')], toDate);
  expect(burstParts(run!.items)).toEqual({
    pages: ['A', 'B'],
    components: [],
    tables: [],
    images: 1,
    other: 1,
  });
});

test('yesterday is the day before, also when it was an hour longer', () => {
  vi.stubEnv('TZ', 'Europe/Berlin');
  onTestFinished(() => void vi.unstubAllEnvs());
  const now = new Date('2026-10-25T22:30Z'); // the clocks were set back this morning
  const titles = ['2026-10-25T08:00Z', '2026-10-24T10:00Z', '2026-10-23T10:00Z'].map((time) =>
    dayTitle(new Date(time), now),
  );
  expect(titles).toEqual(['Today', 'Yesterday', 'Friday, October 23']);
});
