import { symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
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

test('in bypass the profile stays closed, also through a link, and a key still asks', async () => {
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
