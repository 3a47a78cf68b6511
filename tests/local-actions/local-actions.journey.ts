import { readFileSync, symlinkSync, writeFileSync } from 'node:fs';
import { delimiter, join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { expect, test } from 'vitest';
import { practiceAccounts } from '../../practice-platform/index.ts';
import { openHands } from '../support/hands.ts';
import { openApp, type Journey } from '../support/journey.ts';
import { hasPracticeDesktop, startPracticeDesktop } from '../support/owners-desktop.ts';
import { stillRunning, twoSleepers } from '../support/processes.ts';

const polls = 'GET /api/desktop/actions/pending';
const registrations = 'POST /api/desktop/devices/register';
const tom = practiceAccounts[1]!;

const journalOf = ({ computer }: Journey): { state: string }[] =>
  Object.values(JSON.parse(readFileSync(join(computer.profile, 'action-journal.json'), 'utf8')).actions);

test.skipIf(!hasPracticeDesktop)(
  'a card opens no window of its own; what the owner allows happens once',
  async () => {
    const desktop = await startPracticeDesktop();
    const app = await openHands(openApp({ env: desktop.env }));
    await expect.poll(desktop.windows).toMatchObject([{ focused: true }]);
    const text = 'Order 1042: קמח שיפון';

    const copy = app.ask('clipboard_write', { text });
    const card = await app.card(text);
    await expect.poll(() => card.sheet.locator('.card-title').innerText()).toMatch(/^Maya wants/);
    await expect.poll(desktop.windows).toMatchObject([{ focused: true }]);
    await card.press('Allow once');
    expect(await copy.report()).toMatchObject({ status: 'completed', result: { written: true } });

    await app.qv2.permissionsSetMode('bypass');
    expect((await app.ask('clipboard_read', {}).report())?.result).toEqual({ text });
    expect((await app.ask('screenshot', {}).report())?.result).toMatchObject({ captured: true });
    expect([copy.claims().length, copy.reports().length]).toEqual([1, 1]);
  },
);

test('a refusal, an expiry and a stopped run are three reports, and none has an effect', async () => {
  const app = await openHands();
  const denied = app.open('https://denied.example/');
  await (await app.card('denied.example')).press('Deny');
  expect(await denied.report()).toMatchObject({ status: 'denied', error: 'the owner declined' });

  const stopped = app.open('https://stopped.example/', { run_id: 'stopped' });
  const { sheet } = await app.card('stopped.example');
  app.platform.withdrawActions('stopped');
  await sheet.waitFor({ state: 'hidden' });
  expect(await stopped.report()).toMatchObject({ status: 'cancelled', result: { code: 'run_stopped' } });

  const late = app.open('https://late.example/', { expires_at: Date.now() / 1000 + 2 });
  expect(await late.report()).toMatchObject({ status: 'expired', result: { code: 'expired_under_dialog' } });
  expect(app.computer.opened()).toEqual([]);
});

test('“Always allow” and “Never allow” apply only to their website, and no mode opens protected folders', async () => {
  const app = await openHands();
  app.open('https://mill.example/first');
  await (await app.card('/first')).choose('Always allow this website');
  expect((await app.open('https://mill.example/second').report())?.status).toBe('completed');

  const other = app.open('https://mill.example.net/');
  await (await app.card('example.net')).choose('Never allow');
  await other.report();
  expect(await app.open('https://mill.example.net/again').report()).toMatchObject({
    status: 'denied',
    error: "this computer's permission policy refused it: a deny rule matches",
  });

  const { home, profile } = app.computer;
  for (const mode of ['ask', 'accept_edits', 'read_only', 'bypass'] as const) {
    await app.qv2.permissionsSetMode(mode);
    const refused = await app.ask('open_path', { path: join(profile, 'config.json') }).report();
    expect(refused?.error).toContain("the desktop app's own data");
  }
  app.ask('open_path', { path: join(home, '.mozilla', 'logins.json') });
  await (await app.card('logins.json')).press('Deny');
  symlinkSync(join(home, '.ssh', 'id_rsa'), join(home, 'menu.txt'));
  app.ask('open_path', { path: join(home, 'menu.txt') });
  await (await app.card(join('.ssh', 'id_rsa'))).press('Deny');
  expect(app.computer.opened()).toEqual(['https://mill.example/first', 'https://mill.example/second']);
});

test('after a kill during an action and an open card, the app reports each once and runs neither again', async () => {
  const first = await openHands(openApp());
  const { platform, computer } = first;
  const asked = first.ask('clipboard_write', { text: 'still open' });
  await first.card('still open');

  const programs = computer.env.PATH.split(delimiter)[0]!;
  writeFileSync(join(programs, 'xdg-open'), 'exec sleep 6\n', { flag: 'a' });
  await first.qv2.permissionsAddRule({ effect: 'allow', kind: 'open_url' });
  const running = first.open('https://slow.example/');
  await expect.poll(computer.opened).toHaveLength(1);
  await first.qv2.permissionsAddRule({ effect: 'allow', kind: 'run_command' });
  const job = await first.ask('run_command', { command: twoSleepers, background: true }).report();
  await first.kill();
  expect(stillRunning(job?.result?.output)).toHaveLength(2);

  const again = await openHands(openApp({ platform, computer }));
  await expect.poll(() => journalOf(again)).toEqual([]);
  expect(asked.reports()).toMatchObject([{ status: 'cancelled', result: { code: 'not_started' } }]);
  expect(running.reports()).toMatchObject([{ status: 'failed', result: { code: 'outcome_unknown' } }]);
  expect(computer.opened()).toHaveLength(1);
  await expect.poll(() => stillRunning(job?.result?.output)).toEqual([]);
  await expect
    .poll(() => readFileSync(join(computer.profile, 'activity-log.jsonl'), 'utf8'))
    .toMatch(/slow\.example.*"outcome_unknown":true/);
});

test('a report waits until the platform is back, but is dropped when another owner signs in', async () => {
  const app = await openHands();
  const { platform } = app;
  async function allowWhileAway(site: string) {
    const action = app.open(`https://${site}/`);
    const card = await app.card(site);
    const comeBack = platform.goAway();
    await card.press('Allow once');
    await expect.poll(() => journalOf(app)).toMatchObject([{ state: 'result_pending' }]);
    return { action, comeBack };
  }

  const kept = await allowWhileAway('kept.example');
  kept.comeBack();
  await expect.poll(() => journalOf(app), { timeout: 30_000 }).toEqual([]);
  expect(kept.action.reports()).toMatchObject([{ status: 'completed' }]);

  const lost = await allowWhileAway('lost.example');
  // this sign-in fails, and the services that carry out actions stay stopped
  await app.qv2.loginPassword(tom.email, tom.password).catch(() => {});
  lost.comeBack();
  await app.qv2.loginPassword(tom.email, tom.password);
  await app.ask('notify', {}).report();
  expect(lost.action.reports()).toEqual([]);
  await expect.poll(() => journalOf(app)).toEqual([]);
  expect(app.computer.opened()).toHaveLength(2);
});

test('signing out closes the approval card, and its report is sent before the session ends', async () => {
  const app = await openHands();
  const { platform } = app;
  const action = app.open('https://open.example/');
  const { sheet } = await app.card('open.example');
  platform.answer('POST /api/desktop/actions/{id}/complete', { delay: 300 });

  await app.signOut();
  await sheet.waitFor({ state: 'hidden' });
  expect(await action.outcome).toMatchObject({ status: 'cancelled', result: { code: 'not_started' } });
  const afterwards = app.ask('notify', {});
  await app.qv2.sessionState();
  const steps = platform.requests().map(({ path }) => path.split('/').at(-1));
  expect(
    steps.slice(steps.indexOf('complete')).filter((step) => /complete|revoke|logout|pending/.test(step!)),
  ).toEqual(['complete', 'revoke', 'logout']);
  expect([afterwards.claims(), app.computer.opened()]).toEqual([[], []]);
});

test('a removed computer asks for no actions until the owner authorizes it; failed claims are retried at a steady pace', async () => {
  const app = await openHands();
  const { platform } = app;
  await app.ask('notify', {}).report();
  const told = await app.listen('onDeviceRevoked');
  platform.forgetDevice();
  await expect.poll(told).toHaveLength(1);
  const calls = () => [platform.requests(polls).length, platform.requests(registrations).length];
  const atRest = calls();
  await pause(2200); // by now the app would have asked for actions again
  expect(await app.qv2.sessionState()).toMatchObject({ device: { revoked: true } });
  expect(calls()).toEqual(atRest);

  platform.answer('POST /api/desktop/actions/{id}/claim', { status: 500, times: 2 });
  const action = app.ask('notify', {});
  const since = Date.now();
  await app.page.getByRole('button', { name: 'Authorize again' }).click();
  await app.page.locator('#notice-bar').waitFor({ state: 'hidden' });
  expect((await action.report())?.status).toBe('completed');
  expect(action.claims()).toHaveLength(3);
  expect(Date.now() - since).toBeGreaterThan(2000);
});
