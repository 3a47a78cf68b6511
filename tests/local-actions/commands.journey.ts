import { existsSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { makeFolder } from '../support/folders.ts';
import { openHands } from '../support/hands.ts';
import { stillRunning, twoSleepers } from '../support/processes.ts';

async function openCommands() {
  const app = await openHands();
  await app.qv2.permissionsSetMode('bypass');
  const heard = await app.listen('onCommandOutput');
  const run = (command: string, more = {}) => app.ask('run_command', { command, ...more });
  return {
    ...app,
    heard,
    run,
    /** Starts two sleeping processes; resolves once the window has received their process ids. */
    async startSleepers(more = {}) {
      const before = (await heard()).length;
      const { outcome } = run(twoSleepers, more);
      const printed = async () => (await heard()).slice(before).find(({ text }) => text);
      await expect.poll(printed).toBeDefined();
      const { id, text } = (await printed())!;
      expect(stillRunning(text)).toHaveLength(2);
      return { id, outcome, gone: () => expect.poll(() => stillRunning(text)).toEqual([]) };
    },
  };
}

test('output reaches the window while a command runs; a time-out, a stop and a sign-out leave no process', async () => {
  const app = await openCommands();
  const cwd = makeFolder();
  const halves = app.run(`printf 'של\\327'; until [ -e go ]; do sleep 0.02; done; printf '\\225ם'`, { cwd });
  const texts = () => expect.poll(async () => (await app.heard()).map(({ text }) => text));
  await texts().toEqual(['', 'של']);
  writeFileSync(join(cwd, 'go'), '');
  expect((await halves.outcome).result).toMatchObject({ exit_code: 0, stdout: 'שלום' });
  await texts().toEqual(['', 'של', 'ום']);

  const late = await app.startSleepers({ timeout_seconds: 5 });
  const job = await app.startSleepers({ background: true });
  expect(await app.qv2.workCommands()).toMatchObject([{ id: job.id, agent_id: 'agent-maya', running: true }]);
  expect(await app.qv2.workCommandStop(job.id)).toBe(true);
  await job.gone();
  await expect.poll(() => app.qv2.workCommands()).toMatchObject([{ running: false, exit_code: -1 }]);
  expect(await late.outcome).toMatchObject({
    status: 'completed',
    result: { timed_out: true, cancelled: false },
  });
  await late.gone();

  const left = (await app.run('nohup sleep 300 > /dev/null 2>&1 & echo $!').report())?.result?.stdout;
  expect(stillRunning(left)).toHaveLength(1);
  const [behind, inFront] = [await app.startSleepers({ background: true }), await app.startSleepers()];
  await app.signOut();
  await expect.poll(() => stillRunning(left)).toEqual([]);
  expect(await inFront.outcome).toMatchObject({
    status: 'cancelled',
    error: 'the desktop app stopped its local actions (sign-out or quit)',
    result: { cancelled: true, timed_out: false },
  });
  await Promise.all([behind.gone(), inFront.gone()]);
});

test('a destructive command needs approval even if a rule allows it, and quitting ends a command that ignores signals', async () => {
  const app = await openCommands();
  const cwd = makeFolder({ 'build/kept.txt': 'kept', 'tidy.sh': 'rm -rf build' });
  await app.qv2.permissionsSetMode('ask');
  await app.qv2.permissionsAddRule({ effect: 'allow', kind: 'run_command', pattern: '', agent_id: '*' });

  for (const command of ['rm -rf build', 'git push --force', 'sh tidy.sh']) {
    const { outcome } = app.run(command, { cwd });
    const card = await app.card(command);
    expect((await app.qv2.approvalState()).item).toMatchObject({
      subject: `${command}\n(cwd: ${cwd})`,
      risk: [{ severity: 'danger' }],
      remember: [],
      allow_bypass: false,
    });
    await card.press('Deny');
    expect((await outcome).status).toBe('denied');
  }
  expect(existsSync(join(cwd, 'build'))).toBe(true);

  const job = await app.run(`trap '' TERM; ${twoSleepers}`, { background: true }).report();
  await app.quit();
  await expect.poll(() => stillRunning(job?.result?.output)).toEqual([]);
});
