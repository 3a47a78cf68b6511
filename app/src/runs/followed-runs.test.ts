import type { ServerResponse } from 'node:http';
import { expect, onTestFinished, test, vi } from 'vitest';
import { startPlatform } from '../platform/test-platform.ts';
import type { FollowReason } from '../shared/run-events.ts';
import { makeFollowedRuns } from './followed-runs.ts';
import type { RunMessage } from './run-news.ts';

/** An answer of the test's platform: a status, events, a record, a text, or "held", which waits for the test. */
type Reply = number | object | string;

const piece = (id?: string, more = {}) => ({ id, event_type: 'assistant_stream_delta', ...more });
const paused = (id: string) => ({ id, event_type: 'run_pending' });
const completed = (id: string) => ({ id, event_type: 'run_completed' });
const live = (id: string) => ({ messages: [], active_run: { id } });
const over = { messages: [{ role: 'assistant', content: 'Done' }] };

/** A platform that gives the replies in turn and repeats the last one. `second` is the length of a second in ms. */
async function scripted(script: { streams: Reply[]; canonical: Reply[]; second?: number }) {
  const reads: string[] = [];
  const held: ServerResponse[] = [];
  await startPlatform(({ url = '' }, response) => {
    const [, run, cursor, seconds] =
      /runs\/(.*)\/events\/stream\?after_id=(.*)&timeout_seconds=(.*)/.exec(url) ?? [];
    // by this request the app only checks whether the platform answers again
    if (!run && !url.includes('/messages')) return void response.end('{}');
    reads.push(run ? `${run} after "${cursor}" for ${seconds}` : 'canonical');
    const replies = run ? script.streams : script.canonical;
    const reply = replies.length > 1 ? replies.shift() : replies[0];
    if (reply === 'held') held.push(response);
    else if (typeof reply === 'number') response.writeHead(reply).end();
    else if (Array.isArray(reply)) response.end(asStream(reply));
    else response.end(typeof reply === 'string' ? reply : JSON.stringify(reply));
  });
  const heard: RunMessage[] = [];
  const runs = makeFollowedRuns((...message) => heard.push(message), script.second);
  onTestFinished(runs.stopAll);
  const until = <Value>(condition: () => Value) => vi.waitUntil(condition, { timeout: 20_000, interval: 5 });
  return {
    ...runs,
    reads,
    heard,
    until,
    follow: (runId = 'r1', reason: FollowReason = 'chat') =>
      runs.follow({ agentId: 'a', conversationId: 'c', runId, reason }),
    held: () => until(() => held.shift()),
    told: () => heard.map(inWords),
    settled: (nth = 1) => until(() => heard.filter(([channel]) => channel === 'run:settled')[nth - 1]?.[1]),
  };
}

const asStream = (events: unknown[]) => events.map((event) => `data: ${JSON.stringify(event)}\n\n`).join('');

function inWords([channel, told]: RunMessage): string {
  if (channel === 'run:event') return `${told.event.id ?? 'no id'}${told.replay ? ' again' : ''}`;
  if (channel === 'run:phase') return `${told.phase}${told.attempt ? ` ${told.attempt}` : ''}`;
  if (channel === 'run:continued') return `${told.previousRunId} -> ${told.runId}`;
  return `settled ${told.kind} ${told.terminal_type ?? ''}`.trim();
}

vi.setConfig({ testTimeout: 30_000 });

test('a stream that ends is resumed behind its last event; nothing comes twice and nothing of another run', async () => {
  const runs = await scripted({
    streams: [
      [piece('1'), piece(), 'text', piece('1'), piece('2/x', { run_id: 'other' })],
      [piece('1'), piece(), completed('3')],
    ],
    canonical: [live('r1'), over],
  });
  runs.follow();
  expect(runs.told()).toEqual([]);
  expect(await runs.settled()).toMatchObject({ agentId: 'a', conversationId: 'c', runId: 'r1', ...over });
  expect(runs.reads).toEqual(['r1 after "" for 90', 'canonical', 'r1 after "2%2Fx" for 90', 'canonical']);
  expect(runs.told().join()).toBe(
    'connecting,streaming,1,no id,connecting,streaming,no id,3,terminal,settled terminal run_completed',
  );
  expect(runs.active()).toEqual([]);
});

test.each<[string, string, Reply[], Reply[], string]>([
  ['no run is live', '', [], [over], 'terminal,settled terminal'],
  [
    'the live run is learned',
    '',
    [[paused('1')]],
    [live('r1')],
    'connecting,streaming,1,waiting,settled paused run_pending',
  ],
  [
    'the end is found by the closing read',
    'r1',
    [[], [completed('1')]],
    [over],
    'connecting,streaming,1,terminal,settled terminal run_completed',
  ],
  [
    'the platform does not know the run',
    'r1',
    [404],
    [over],
    'connecting,reconnecting 1,terminal,settled terminal',
  ],
  [
    'another run has taken over',
    'r1',
    [[], [completed('1')]],
    [live('r2'), over],
    'connecting,streaming,continuing,r1 -> r2,connecting,streaming,1,terminal,settled terminal run_completed',
  ],
  [
    'a page that is not the platform ends nothing',
    'r1',
    [[piece('1')], [completed('2')]],
    ['<html>', over],
    'connecting,streaming,1,connecting,streaming,2,terminal,settled terminal run_completed',
  ],
])('%s', async (_name, runId, streams, canonical, told) => {
  const runs = await scripted({ streams, canonical });
  runs.follow(runId);
  expect(await runs.settled()).toHaveProperty('messages');
  expect(runs.told().join()).toBe(told);
});

test('a settle whose conversation cannot be read says so', async () => {
  const runs = await scripted({ streams: [[completed('1')]], canonical: [503] });
  runs.follow();
  const settled = await runs.settled();
  expect(settled).toMatchObject({ kind: 'terminal', error: expect.stringContaining('503') });
  expect(settled).not.toHaveProperty('messages');
});

test('forty failures in a row lose the run, with a look at the conversation after every third', async () => {
  const runs = await scripted({ streams: [503], canonical: [503] });
  runs.follow();
  // `resumeAll` ends each wait between two attempts, but doesn't reset the count of attempts
  const waking = setInterval(() => 'error' in Object(runs.heard.at(-1)?.[1]) && runs.resumeAll(), 1);
  onTestFinished(() => clearInterval(waking));
  expect(await runs.settled()).toMatchObject({ kind: 'lost', error: 'unreachable after 40 attempts' });
  expect(runs.told().slice(-3)).toEqual(['reconnecting 40', 'lost', 'settled lost']);
  expect(runs.reads.filter((read) => read === 'canonical')).toHaveLength(13);
});

test('a stream that ends at once and brings nothing is not reopened at once', async () => {
  const runs = await scripted({ streams: [[], [completed('1')]], canonical: [live('r1')] });
  const started = performance.now();
  runs.follow();
  await runs.settled();
  expect(performance.now() - started).toBeGreaterThan(990);
});

test('a dead connection is given up: by itself in time, and at once when the computer wakes', async () => {
  const silent = await scripted({ streams: ['held'], canonical: ['held'], second: 2 });
  silent.follow();
  await silent.until(() => silent.told().length > 1);
  expect(silent.told().slice(0, 2)).toEqual(['connecting', 'connecting']);
  silent.stopAll();

  const slept = await scripted({ streams: ['held', [completed('1')]], canonical: [over] });
  slept.follow();
  await slept.held();
  slept.resumeAll();
  await slept.settled();
  expect(slept.reads).toEqual(['r1 after "" for 90', 'canonical', 'r1 after "" for 5']);
});

test('a pause that was settled on does not end the next follow; a new one does', async () => {
  const runs = await scripted({
    streams: [[piece('1'), paused('2')], [piece('1'), paused('2')], [paused('3')]],
    canonical: [live('r1')],
  });
  runs.follow();
  await runs.settled();
  runs.follow('r1', 'restore');
  await runs.settled(2);
  expect(runs.told().slice(6).join()).toBe(
    'connecting,streaming,1 again,2 again,connecting,streaming,3,waiting,settled paused run_pending',
  );
});

test('a second follow joins the first, but who comes back reads from the start and keeps the watch for a continuation', async () => {
  const runs = await scripted({
    streams: ['held', [piece('1'), completed('2')], [completed('3')]],
    canonical: [over, 503, live('r2'), over],
    second: 200,
  });
  runs.follow('r1', 'approval');
  (await runs.held()).write(asStream([piece('1')]));
  await runs.until(() => runs.told().includes('1'));
  for (const runId of ['r1', ''])
    expect(runs.follow(runId)).toMatchObject({ reason: 'approval', cursor: '1' });

  runs.follow('r1', 'restore');
  expect(await runs.settled(2)).toMatchObject({ runId: 'r2' });
  expect(runs.told().slice(3, 10).join()).toBe(
    'connecting,streaming,1 again,2,terminal,settled terminal run_completed,r1 -> r2',
  );
});

test('an ending that is still being read is not told once a newer follow began', async () => {
  const runs = await scripted({ streams: [[completed('1')], [paused('2')]], canonical: ['held', over] });
  runs.follow();
  const late = await runs.held();
  runs.follow('r2');
  late.end(JSON.stringify(over));
  expect(await runs.settled()).toMatchObject({ runId: 'r2' });
  expect(runs.told()).not.toContain('terminal');
});

test('a follow that is stopped lets go of its connection without a word, and none begins after signing out', async () => {
  const runs = await scripted({ streams: ['held'], canonical: [over] });
  for (const stop of [() => expect(runs.stop('a', 'c')).toBe(true), runs.stopAll]) {
    runs.follow();
    const stream = await runs.held();
    stop();
    expect(runs.stop('a', 'c')).toBe(false);
    await runs.until(() => stream.closed);
  }
  runs.follow();
  expect([runs.active(), runs.told()]).toEqual([[], ['connecting', 'connecting']]);
});
