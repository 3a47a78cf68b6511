import { readdirSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { openAgent, write } from '../support/chat.ts';
import { makeFolder } from '../support/folders.ts';
import { openHands } from '../support/hands.ts';
import { openApp } from '../support/journey.ts';
import { installStandIns, practiceServers } from '../support/practice-programs.ts';
import { stillRunning } from '../support/processes.ts';
import { openSection } from '../support/settings.ts';

async function openPrograms(opening?: Parameters<typeof openHands>[0]) {
  const app = await openHands(opening);
  app.computer.changeSettings({ local_mcp_custom: practiceServers(app.computer.home) });
  return { ...app, ...installStandIns(app.computer.programs) };
}

test(
  'the settings list, add, remove and turn off; agents give a job and call a tool',
  { timeout: 90_000 },
  async () => {
    const app = await openPrograms();
    const { page } = app;
    const list = page.locator('#settings-local-ai-list');
    const says = (text: string) => page.getByText(text).first().waitFor();
    app.signOutProgram('codex'); // must come first: the app remembers who is signed in
    await openAgent(app, 'agent-maya');
    await write(app, '#job Sum up the orders');
    await app.text('.local-card').toMatch(/Maya.*Claude.*\d{4}-\d\d-\d\d Maya/s);
    await page.locator('.local-card').getByRole('button', { name: 'Allow' }).click();
    await says('Claude Code says: I’m done. The conversation had 29 characters.');
    await says('I’ve read the task and started on it.');
    await write(app, '#tool');
    await (await app.card('everything → echo')).press('Allow');
    await says('Echo: #tool');

    await openSection(app, 'connections');
    await app
      .text('#settings-local-ai-list')
      .toMatch(/Anthropic.*Signed in.*OpenAI.*Not signed in.*Google.*everything/s);
    await list.getByLabel('Name').fill('My Tool');
    await list.getByLabel('Command').fill('cat');
    await page.keyboard.press('Enter');
    await list.getByRole('button', { name: 'Remove' }).click();
    await list.getByText('My Tool').waitFor({ state: 'detached' });
    await page.locator('.toggle:has(#settings-local-ai)').click();
    await list.waitFor({ state: 'hidden' });
    await page.keyboard.press('Escape');
    await write(app, '#job');
    await says('turned off in your settings');
  },
);

test(
  'a signed-out program brings its card, which a sign-in in time and a late one each turn',
  { timeout: 90_000 },
  async () => {
    const app = await openPrograms();
    const card = app.page.locator('.signin-card');
    const terminal = (script: string) =>
      writeFileSync(join(app.computer.programs, 'x-terminal-emulator'), `#!/bin/sh\n${script}\n`, {
        mode: 0o755,
      });
    const press = (name: string) => card.getByRole('button', { name }).click();
    await app.qv2.permissionsSetMode('bypass');
    app.signOutProgram('codex');
    await openAgent(app, 'agent-maya');
    await write(app, '#job codex');
    terminal('exit 1');
    await press('Sign in to Codex');
    await card.getByText('Couldn’t open the sign-in window').waitFor();
    const conversation_id = (await app.qv2.localSigninList())[0]?.conversation_id;
    terminal('shift; exec "$@"');
    await press('Sign in to Codex');
    await card.getByText('Codex is signed in').waitFor();
    await app.page.getByText('Codex says: I’m done.').waitFor();

    app.signOutProgram('claude');
    const late = await app.ask('agent_signin', { agent: 'claude', wait_seconds: 1 }, { conversation_id })
      .outcome;
    expect(late.result).toMatchObject({ signed_in: false, opened: false, button: true });
    await press('Sign in to Claude');
    await card.getByRole('button', { name: 'Continue' }).waitFor();
    await app.signOut();
    expect(await app.qv2.localSigninList()).toEqual([]);
  },
);

test('a quit ends a job with all it started, and leaves none of its files', async () => {
  const app = await openPrograms(openApp());
  const cwd = makeFolder();
  await app.qv2.permissionsSetMode('bypass');
  app.ask(
    'agent_run',
    { agent: 'claude', task: 'hang', cwd, conversation: 'Secret' },
    { conversation_id: 'talk' },
  );
  const job = async () => (await app.qv2.localAiOverview()).jobs[0];
  await expect.poll(async () => (await job())?.output).toContain('processes');
  const { id, output } = (await job())!;
  const files = () =>
    [cwd, tmpdir()].flatMap((folder) => readdirSync(folder)).filter((name) => name.includes(id));
  expect(files()).toHaveLength(4);
  await app.quit();
  await expect.poll(() => stillRunning(output)).toEqual([]);
  expect(files()).toEqual([]);
});
