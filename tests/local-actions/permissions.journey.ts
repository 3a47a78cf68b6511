import { symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { openHands } from '../support/hands.ts';
import { sharedApp } from '../support/journey.ts';

test('a change of the policy reaches the window and the platform, and signing out ends a bypass', async () => {
  const app = await sharedApp();
  const heard = await app.listen('onPermissionsChanged');
  const heartbeats = () => app.platform.requests('POST /api/desktop/devices/{id}/heartbeat');
  await expect.poll(() => app.platform.requests('POST /api/desktop/devices/register')).not.toEqual([]);

  const refused = app.qv2.permissionsAddRule({ effect: 'deny', kind: '' });
  await expect(refused).rejects.toThrow('a rule needs an effect and a kind');
  const bypass = await app.qv2.permissionsSetMode('bypass', { hours: 1 });
  expect(await heard()).toEqual([bypass]);
  await expect
    .poll(() => heartbeats().at(-1)?.body)
    .toMatchObject({ capabilities: { permission_mode: 'bypass', bypass_until: bypass.bypass_until } });

  const { rules } = await app.qv2.permissionsAddRule({ effect: 'deny', kind: 'screenshot' });
  await app.signOut();
  expect(await app.qv2.permissionsGet()).toMatchObject({ effective_mode: 'ask', rules });
  expect((await app.qv2.permissionsRemoveRule(rules[0]?.id ?? '')).rules).toEqual([]);
});

test('even in “Don’t ask” mode, agents can’t open the app’s own data, and a private key needs approval', async () => {
  const app = await sharedApp();
  await app.qv2.permissionsSetMode('bypass');
  const { home, profile } = app.computer;
  const open = (path: string) => app.platform.queueAction({ kind: 'open_path', payload: { path } }).outcome;
  const link = join(home, 'harmless.txt');
  symlinkSync(join(profile, 'config.json'), link);

  expect(await open(link)).toMatchObject({ status: 'denied', error: expect.stringContaining('own data') });
  void open(join(home, '.ssh', 'id_rsa'));
  await expect
    .poll(async () => (await app.qv2.approvalState()).item)
    .toMatchObject({ protected: 'sensitive', remember: [], allow_bypass: false });
  expect(app.computer.opened()).toEqual([]);
});

test('“Always allow” for a command covers that program only, and a card says if its command keeps running', async () => {
  const app = await openHands();
  const run = (command: string, more = {}) => app.ask('run_command', { command, ...more }).outcome;
  const first = run('ls -l');
  await (await app.card('ls -l')).choose('Always allow commands that begin with ls');
  await first;
  expect(await run('ls -a')).toMatchObject({ status: 'completed' });

  const disguised = run('ls=1 sleep 1', { background: true });
  const { sheet, press } = await app.card('ls=1 sleep 1');
  await sheet.getByText('keeps running in the background').waitFor();
  await press('Deny');
  expect(await disguised).toMatchObject({ status: 'denied' });
});

test('Shift+Tab leads out of the message box, to a card that waits, and changes no mode', async () => {
  const app = await openHands();
  const { page } = app;
  const asked = app.ask('run_command', { command: 'echo a' }).outcome;
  const { sheet, press } = await app.card('echo a');
  await sheet.locator('button:enabled', { hasText: 'Deny' }).waitFor();
  await page.locator('#input').focus();
  const inCard = () => sheet.evaluate((card) => card.contains(document.activeElement));
  for (let presses = 0; presses < 6 && !(await inCard()); presses++) await page.keyboard.press('Shift+Tab');
  await expect.poll(() => inCard()).toBe(true);
  await press('Deny');
  await asked;
  await sheet.waitFor({ state: 'detached' });
  await page.locator('#input').press('Shift+Tab');
  await page.locator('#input:not(:focus)').waitFor();
  expect((await app.qv2.permissionsGet()).mode).toBe('ask');
});
