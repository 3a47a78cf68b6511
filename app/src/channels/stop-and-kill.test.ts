import { existsSync, readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { makeFolder } from '../../../tests/support/folders.ts';
import { openActions } from '../../../tests/support/practice-actions.ts';
import { stillRunning, twoSleepers } from '../../../tests/support/processes.ts';
import { conversationRows } from './pass-through-rows/conversations.ts';
import { passThrough } from './pass-through.ts';
import * as atomic from '../foundation/atomic-write.ts';
import { openLeftovers } from '../foundation/leftovers.ts';
import { list, openActivityLog, record, undo } from '../owner-files/activity-log.ts';
import { setMode } from '../permissions/policy-changes.ts';
import { entries } from '../local-actions/journal.ts';
import { unwrittenRows } from '../owner-files/activity-log.ts';

test.each(['here', 'elsewhere'])(
  'Stop pressed %s ends the command in front and the one that waits for it, and leaves a background job',
  async (where) => {
    const { ask, heard, platform, shell } = await openActions();
    setMode('bypass');
    const cwd = makeFolder();
    const job = await ask('run_command', { command: twoSleepers, background: true });
    const inFront = ask('run_command', { command: twoSleepers });
    const printed = () => heard('command:output').find((one) => 'text' in one && one.text && !one.background);
    await expect.poll(printed).toBeDefined();
    const waiting = ask('run_command', { command: 'touch ran', cwd });
    const claimed = () => entries().filter(({ state }) => state !== 'claiming');
    await expect.poll(claimed).toHaveLength(2);

    if (where === 'elsewhere') platform.withdrawActions('run');
    else {
      // the platform accepts the request, but doesn't end the run at once
      platform.answer('POST /api/agents/{agent}/runs/{run}/cancel', { body: {} });
      passThrough(conversationRows);
      await shell.ask('runs:cancel', 'agent-maya', 'run');
    }
    expect(await inFront).toMatchObject({
      status: 'cancelled',
      error: 'the run that asked for this was stopped',
    });
    expect(await waiting).toMatchObject({ status: 'cancelled', result: { code: 'run_stopped' } });
    expect(stillRunning((await inFront).result?.stdout)).toEqual([]);
    expect(stillRunning(job.result?.output)).toHaveLength(2);
    expect(existsSync(join(cwd, 'ran'))).toBe(false);
  },
);

test('an effect whose row was not written gets it from the next start, once, with its undo', async () => {
  let isKilled = false;
  const { ask, profile } = await openActions({
    ownerFiles: {
      async record(row) {
        if (row.kind === 'notify') await record(row);
        if (isKilled) throw new Error('killed');
      },
    },
  });
  await openActivityLog(profile);
  openLeftovers(profile);
  setMode('bypass');
  const path = join(makeFolder({ 'menu.txt': 'old' }), 'menu.txt');
  await ask('list_dir', { path: join(path, '..') });
  expect(readdirSync(join(profile, 'leftovers'))).toEqual([]);
  isKilled = true;
  await ask('notify');
  await ask('write_file', { path, content: 'new', overwrite: true });

  openLeftovers(profile);
  await unwrittenRows.clear();
  const rows = await list();
  expect(rows).toMatchObject([
    { kind: 'write_file', status: 'completed', can_undo: true },
    { kind: 'notify' },
  ]);

  let goOn = () => {};
  const write = atomic.atomicWrite;
  const stalling = vi.spyOn(atomic, 'atomicWrite').mockImplementationOnce(async (...values) => {
    await write(...values);
    await new Promise<void>((resolve) => (goOn = resolve));
  });
  onTestFinished(() => (goOn(), stalling.mockRestore()));
  void ask('write_file', { path, content: 'newer', overwrite: true });
  await expect.poll(() => readFileSync(path, 'utf8')).toBe('newer');
  openLeftovers(profile);
  await unwrittenRows.clear();
  const [cutOff] = await list();
  expect(cutOff).toMatchObject({ status: 'failed', outcome_unknown: true, can_undo: true });
  goOn(); // lets the action end; otherwise the undo would wait for it
  expect(await undo(cutOff!.id)).toMatchObject({ ok: true });
  expect(readFileSync(path, 'utf8')).toBe('new');
});
