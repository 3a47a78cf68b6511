import { readdirSync, readFileSync, utimesSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { fillFolder, makeFolder } from '../../../../tests/support/folders.ts';
import { set } from '../../settings/capability-switches.ts';
import { openSettings } from '../../settings/settings-record.ts';
import { makeShellInMemory } from '../../shell/in-memory.ts';
import { useShell } from '../../shell/index.ts';
import { killChildren } from '../running-children.ts';
import { makeProtectedRuns } from './protected-run.ts';

/** Replaces the process that runs commands in a sandbox: stores each request, then runs the file `probe` or `run`. */
const standIn = `cd "$0"; read -r line; printf '%s\\n' "$line" >> requests
  case $line in *'"op":"probe"'*) . ./probe;; *) . ./run;; esac`;
const says = (reply: object) => `echo '${JSON.stringify(reply)}'`;

function openRuns({ system = 'win32' as NodeJS.Platform, program = '/bin/sh', guardMs = 30_000 } = {}) {
  const shell = makeShellInMemory();
  const profile = makeFolder();
  shell.app.moveProfile(profile);
  useShell(shell);
  openSettings(profile);
  set('sandbox', true);
  const folder = makeFolder({
    requests: '',
    probe: says({ ok: true, available: true }),
    run: says({ ok: true }),
  });
  const time = { now: Date.now() };
  const helper = () => ({ program, args: ['-c', standIn, folder], guardMs });
  const runs = makeProtectedRuns({ system, helper, clock: () => time.now });
  return {
    ...runs,
    time,
    scratches: join(profile, 'sandbox'),
    run: (command = 'dir', seconds = 60) =>
      runs.run(command, 'C:\\work', seconds, new AbortController().signal),
    plays: (op: 'probe' | 'run', script: string) => writeFileSync(join(folder, op), script),
    requests: () => readFileSync(join(folder, 'requests'), 'utf8').split('\n').slice(0, -1),
  };
}

test('on other systems than Windows nothing runs protected', async () => {
  const { probe, wanted, requests } = openRuns({ system: 'linux' });
  expect(await probe()).toMatchObject({ available: false, reason: 'windows_only', permanent: true });
  expect([wanted(), requests()]).toEqual([false, []]);
});

test('a no is remembered for five minutes, a yes until it is forgotten, and callers share one request', async () => {
  const { probe, wanted, forget, run, plays, requests, time } = openRuns();
  plays('probe', says({ ok: true, available: false, error: 'no jobs here' }));
  expect(wanted()).toBe(true);
  await Promise.all([probe(), probe(), probe()]);
  expect([wanted(), requests().length]).toEqual([false, 1]);

  time.now += 5 * 60_000;
  expect(wanted()).toBe(true);
  await expect(run()).rejects.toThrow('this computer cannot run commands protected (no jobs here); ask');
  expect(wanted()).toBe(false);

  forget();
  plays('probe', says({ ok: true, available: true }));
  await probe();
  time.now += 3600_000;
  expect([(await probe()).available, wanted(), requests().length]).toEqual([true, true, 3]);
  set('sandbox', false);
  expect(wanted()).toBe(false);
});

test('a run sends one line of ASCII, takes the last answer, and leaves no scratch folder', async () => {
  const { run, plays, requests, scratches } = openRuns();
  fillFolder(scratches, { 'run_old/left': '', 'run_young/': '' });
  utimesSync(join(scratches, 'run_old'), 1, 1);
  const reply = { ok: true, exit_code: 1, stdout: 'x'.repeat(40_001), stderr: 'ACCESS IS DENIED.' };
  plays('run', `${says({ ok: false })}; printf ' %s\\r\\nbye' '${JSON.stringify(reply)}'`);

  expect(await run('echo ש🍞')).toEqual({
    exit_code: 1,
    timed_out: false,
    cancelled: false,
    cancel_reason: '',
    timeout_seconds: 60,
    stdout: 'x'.repeat(40_000),
    stderr: 'ACCESS IS DENIED.',
    truncated: true,
    protected_run: true,
    write_refused: true,
    hint: expect.stringMatching(/^This ran protected/),
  });
  const line = requests().at(-1) ?? '';
  expect(line).toContain('"echo \\u05e9\\ud83c\\udf5e"');
  expect(JSON.parse(line)).toMatchObject({ op: 'run', cwd: 'C:\\work', timeout_ms: 60_000 });
  expect(JSON.parse(line).scratch).toContain(join(scratches, 'run_'));
  expect(readdirSync(scratches)).toEqual(['run_young']);

  plays('run', says({ ...reply, exit_code: 0 }));
  expect(await run()).not.toHaveProperty('write_refused');
});

test('a helper that fails says how', async () => {
  const { run, plays } = openRuns();
  for (const [script, sentence] of [
    [says({ ok: false, error: 'no such folder' }), 'no such folder'],
    [says({ ok: false }), 'the protected run failed'],
    [`echo '{broken'; printf '\\nfirst\\nsecond' >&2`, /^the protected run did not answer: first$/],
  ] as const) {
    plays('run', script);
    await expect(run()).rejects.toThrow(sentence);
  }
  await expect(openRuns({ program: '/no/such' }).run()).rejects.toThrow('helper could not start');
});

test('a stuck helper is ended by the guard', async () => {
  const { run, plays } = openRuns({ guardMs: 0 });
  plays('run', 'sleep 300');
  expect(await run('dir', 0.05)).toMatchObject({
    exit_code: -1,
    cancelled: false,
    cancel_reason: 'the protected run ended without answering',
  });
});

test('a stop cancels a run, and a stopped question is not taken for the machine’s no', async () => {
  const { run, probe, wanted, forget, plays, requests } = openRuns();
  async function stopped<Result>(work: Promise<Result>, atRequest: number) {
    await expect.poll(requests).toHaveLength(atRequest);
    killChildren('signed out');
    return work;
  }
  plays('run', 'sleep 300');
  expect(await stopped(run(), 2)).toMatchObject({ cancelled: true, cancel_reason: 'signed out' });

  forget();
  plays('probe', 'sleep 300');
  await stopped(probe(), 3);
  expect(wanted()).toBe(true);
});
