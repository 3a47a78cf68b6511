import { appendFileSync, mkdirSync, mkdtempSync, rmSync, statSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { listCrashes, openCrashLog, recordCrash, recordProcessGone } from './crash-log.ts';

let profile = '';
const file = () => join(profile, 'crash-log.jsonl');
const messages = () => listCrashes(1000).map(({ message }) => message);

beforeEach(() => {
  vi.useFakeTimers({ toFake: ['performance'] });
  profile = mkdtempSync(join(tmpdir(), 'crash-log-'));
  const build = () => ({ version: '1.2.3', build_sha: 'abcdef'.repeat(6) });
  openCrashLog({ profile, home: '/home/dana', sessionSecret: () => '', build });
});
afterEach(() => {
  vi.useRealTimers();
  rmSync(profile, { recursive: true });
});

function recordSlowly(count: number, stack = '') {
  for (let number = 1; number <= count; number++) {
    vi.advanceTimersByTime(5000);
    recordCrash('main_exception', { message: `no. ${number}`, stack });
  }
}

test('whatever was thrown becomes an entry, without private data before it is cut', () => {
  expect(recordCrash('main_exception', new Error('in /home/dana/a'))).toEqual({
    id: expect.stringMatching(/^crash_[a-z\d]+_[a-z\d]{6}$/),
    at: expect.stringMatching(/Z$/),
    kind: 'main_exception',
    message: 'in ~/a',
    stack: expect.stringMatching(/^Error: in ~\/a\n/),
    where: '',
    version: '1.2.3',
    build_sha: 'abcdefabcdef',
  });
  const words = 'word '.repeat(99);
  for (const thrown of [{ reason: 'why' }, undefined, `${words}dana@bakery.example`]) {
    recordCrash('main_rejection', thrown);
  }
  expect(messages()).toEqual([`${words}<emai`, 'undefined', 'why', 'in ~/a']);
});

test('twelve a minute are written, and those that were dropped do not count', () => {
  recordCrash('main_exception', 'first');
  vi.advanceTimersByTime(30_000);
  for (let more = 0; more < 20; more++) recordCrash('main_exception', 'more');
  expect(messages()).toHaveLength(12);
  vi.advanceTimersByTime(30_000);
  expect(recordCrash('main_exception', 'room for one')).not.toBeNull();
  expect(recordCrash('main_exception', 'but not two')).toBeNull();
});

test('the oldest entries go when there are too many, or too many bytes', () => {
  recordSlowly(201);
  expect([messages().length, messages().at(-1), listCrashes().length]).toEqual([200, 'no. 2', 50]);
  recordSlowly(60, '語'.repeat(5000));
  expect(statSync(file()).size).toBeLessThanOrEqual(512 * 1024);
  expect(listCrashes()[0]).toMatchObject({ message: 'no. 60', stack: '語'.repeat(4000) });
});

test('damaged lines cost only themselves, and recording never fails', () => {
  recordCrash('main_exception', 'before');
  appendFileSync(file(), 'null\n{"id":"crash_hal');
  recordCrash('main_exception', 'after');
  expect(recordCrash('main_rejection', Object.create(null))).toBeNull();
  expect(messages()).toEqual(['after', 'before']);

  rmSync(file());
  mkdirSync(file());
  expect(recordCrash('main_exception', 'nowhere to write')).toBeNull();
});

test('a process that ended well is no problem; a killed one only when it held a window', () => {
  for (const type of ['page', 'browser']) {
    for (const reason of ['clean-exit', 'killed', 'crashed']) {
      recordProcessGone({ type, reason, exitCode: 9, address: '' });
    }
  }
  expect(listCrashes().map(({ kind, message }) => `${kind}: ${message}`)).toEqual([
    'process_gone: browser process ended: crashed (exit 9)',
    'window_gone: the window process ended: crashed (exit 9)',
    'window_gone: the window process ended: killed (exit 9)',
  ]);
});
