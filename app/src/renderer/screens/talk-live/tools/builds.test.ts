import { beforeEach, expect, test, vi } from 'vitest';
import type { ScreenContext } from '../../host/index.ts';
import type { Calls } from '../routes.ts';
import { openBuilds } from './builds.ts';

type OnEvent = Parameters<Calls['buildEvents']>[1];

const stored = new Map<string, string>();
beforeEach(() => {
  stored.clear();
  vi.stubGlobal('localStorage', {
    getItem: (key: string) => stored.get(key) ?? null,
    setItem: (key: string, value: string) => stored.set(key, value),
    removeItem: (key: string) => stored.delete(key),
  });
});

function open(startBuild: () => Promise<{ job: string; app: string }>) {
  let tell: OnEvent = () => {};
  const calls = {
    startBuild: vi.fn(startBuild),
    buildEvents: (_job: string, onEvent: OnEvent) => ((tell = onEvent), () => {}),
    reportBuild: vi.fn(async () => {}),
  };
  const ctx = { business: 'bakery', signal: { aborted: true } } as ScreenContext;
  const builds = openBuilds(
    ctx,
    calls as unknown as Calls,
    () => 'call',
    () => {},
  );
  return {
    ...builds,
    calls,
    event: (data: unknown) => tell({ id: '', event: '', data }),
    end: (error?: string) => tell({ id: '', done: true, error }),
  };
}

const started = async () => ({ job: 'j1', app: '' });

test('a broken stream is no failed build: nobody claims to know, and a later opening follows it again', async () => {
  const builds = open(started);
  const answer = vi.fn();
  void builds.start('A shop', answer);
  await vi.waitFor(() => expect(stored.size).toBe(1));
  void builds.start('Another', answer);
  expect(answer).toHaveBeenCalledWith(expect.stringContaining('כבר רצה בנייה'));
  builds.end('cut');
  await vi.waitFor(() => expect(answer).toHaveBeenLastCalledWith(expect.stringContaining('לא ידוע')));
  expect(builds.calls.reportBuild).not.toHaveBeenCalled();

  const later = open(started);
  expect(later.resume()).toBe(true);
  later.event({ type: 'error', message: 'No room' });
  await vi.waitFor(() => expect(later.note()).toContain('couldn’t be built'));
  expect([later.hasFinished(), stored.size]).toEqual([false, 0]);
});

test('a build that can’t start says why, and one whose stream ends cleanly has succeeded', async () => {
  const refusals: [() => Promise<{ job: string; app: string }>, string][] = [
    [async () => ({ job: '', app: 'a' }), 'שגיאת בנייה'],
    [() => Promise.reject(Object.assign(new Error('no'), { status: 402 })), 'אין מספיק קרדיטים'],
    [() => Promise.reject(Object.assign(new Error('no'), { status: 503 })), 'start-job נכשל (503)'],
  ];
  for (const [startBuild, reason] of refusals) {
    const answer = vi.fn();
    await open(startBuild).start('A shop', answer);
    expect(answer).toHaveBeenCalledExactlyOnceWith(expect.stringContaining(reason));
  }

  const builds = open(started);
  const answer = vi.fn();
  void builds.start('A shop', answer);
  await vi.waitFor(() => expect(stored.size).toBe(1));
  for (const text of ['A  shop ', '\nis ready']) builds.event({ type: 'chat', text });
  for (const path of ['a', 'a', 'b']) builds.event({ type: 'tool_action', action: 'write', path });
  builds.event({ type: 'done', file_count: 0, files: ['a', 'b'] });
  expect(builds.current()).toMatchObject({ files: ['a', 'b'], fileCount: 2 });
  builds.end();
  await vi.waitFor(() => expect(answer).toHaveBeenCalledWith(expect.stringContaining('A shop is ready')));
  expect(stored.size).toBe(0);
});

test('a record older than 15 minutes is forgotten', () => {
  stored.set('qv_voice_build:bakery', JSON.stringify({ jobId: 'j', startedAt: Date.now() - 16 * 60_000 }));
  expect(open(started).resume()).toBe(false);
  expect(stored.size).toBe(0);
});
