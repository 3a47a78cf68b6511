import { expect, test, vi } from 'vitest';
import type { MakingContext } from '../kits/making/index.ts';
import { followBuild, newJob, takeEvent } from './build-job.ts';

const chat = (text: string) => ({ type: 'chat', text });

test('events add up to phase, answer and files, and the last one says how it went', () => {
  const job = newJob('j');
  const events = [
    { type: 'phase', text: 'x'.repeat(150) },
    { type: 'phase', text: '' },
    chat('Two '),
    chat('words'),
    { type: 'tool_action', file: 'a' },
    { type: 'tool_action', path: 'a' },
    { type: 'unheard of' },
    'text',
  ];
  expect(events.map((event) => takeEvent(job, event))).toEqual(events.map(() => undefined));
  expect(job).toEqual({ id: 'j', phase: 'x'.repeat(100), text: 'Two words', files: ['a'], seen: 7 });
  expect(takeEvent(job, '[DONE]')).toEqual({ kind: 'done' });
  expect(takeEvent(job, { type: 'error', error: 'No room' })).toEqual({ kind: 'failed', reason: 'No room' });
  expect(takeEvent(job, { type: 'error' })).toEqual({ kind: 'failed', reason: '' });
  expect(job.seen).toBe(9);
});

/** Each opening of the stream delivers one list of events. A list without an end event stands for a broken stream. */
function played(openings: unknown[][], status: () => Promise<string>) {
  const waits: number[] = [];
  const after: number[] = [];
  const ctx = {
    later: (ms: number, run: () => void) => (waits.push(ms), queueMicrotask(run), () => {}),
    onLeave: () => () => {},
  } as unknown as MakingContext;
  const buildEvents = (_id: string, seen: number, onEvent: (data: unknown) => void) => {
    after.push(seen);
    for (const event of openings[after.length - 1] ?? []) onEvent(event);
    return { done: Promise.reject(new Error('cut')), stop() {} };
  };
  const job = newJob('j');
  const { outcome } = followBuild(ctx, { buildEvents, buildStatus: vi.fn(status) }, job, () => {});
  return outcome.then((ended) => ({ ended, waits, after, text: job.text }));
}

test('a cut stream goes on where it was, and after the fifth cut nobody claims to know', async () => {
  const silent = () => Promise.reject(new Error('offline'));
  expect(await played([[chat('a'), chat('b')], [], [chat('c'), { type: 'done' }]], silent)).toEqual({
    ended: { kind: 'done' },
    waits: [1500, 3000],
    after: [0, 2, 2],
    text: 'abc',
  });
  expect(await played([], silent)).toMatchObject({
    ended: { kind: 'unknown' },
    waits: [1500, 3000, 4500, 6000],
    after: [0, 0, 0, 0, 0],
  });
  for (const [status, kind] of Object.entries({ completed: 'done', failed: 'failed', cancelled: 'done' }))
    expect(await played([], async () => status)).toMatchObject({ ended: { kind }, waits: [] });
  expect(await played([], async () => 'toString')).toMatchObject({ ended: { kind: 'unknown' } });
});
