import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { practiceAccounts, startPracticePlatform } from '../../../practice-platform/index.ts';
import { openSessionSecret, saveSessionSecret } from '../settings/session-secret.ts';
import { openSettings } from '../settings/settings-record.ts';
import { makeShellInMemory } from '../shell/in-memory.ts';
import { useShell } from '../shell/index.ts';
import { openOwner, signedInAccount } from './capture-owner.ts';
import { openCheckpoint } from './checkpoint.ts';
import { makeCaptureService } from './service.ts';

const { email, id } = practiceAccounts[0]!;

async function signedIn() {
  const platform = await startPracticePlatform();
  onTestFinished(() => platform.stop());
  vi.stubEnv('QV_DESKTOP_PLATFORM', platform.address);
  onTestFinished(() => void vi.unstubAllEnvs());
  const shell = makeShellInMemory();
  useShell(shell);
  const profile = shell.app.folder('profile');
  openSettings(profile);
  openSessionSecret(profile, shell.secrets);
  saveSessionSecret(platform.sessionToken(email));
  return { platform, profile };
}

test('a paused capture that can’t be made ready still counts, or the next one would replace it', async () => {
  const { platform, profile } = await signedIn();
  const store = await openCheckpoint(join(profile, 'switching'), `${platform.address}:${id}`);
  await store.set({ switching_state: { origin: 'https://shop.example', current: '' } });

  const service = makeCaptureService({
    ...{ buildFolder: join(profile, 'missing'), pagesFolder: '', theme: async () => '' },
    onReturn() {},
    onPaused() {},
    onReady() {},
  });
  await expect(service.status()).rejects.toThrow('ENOENT');
  await expect(service.open('https://other.example/')).rejects.toThrow('ENOENT');
  await expect(service.status()).rejects.toThrow('ENOENT');
});

test('the crawler’s calls carry the owner’s session to the routes of captures alone, until it is refused', async () => {
  const { platform } = await signedIn();
  const owner = await openOwner(await signedInAccount());
  const call = (address: string) => owner.callPlatform(address, {}).then(({ status }) => status);
  for (const address of [
    'https://other.example/api/switching/captures',
    `${platform.address}/api/auth/me`,
    `${platform.address}/api/switching/../auth/me`,
  ])
    await expect(call(address)).rejects.toThrow('foreign_platform_url');
  const captures = `${platform.address}/api/switching/captures`;
  expect(await call(captures)).toBe(200);
  owner.endCalls();
  await expect(call(captures)).rejects.toThrow('aborted');
  owner.allowCalls();
  expect(await call(captures)).toBe(200);

  saveSessionSecret(platform.sessionToken(practiceAccounts[1]!.email));
  expect(owner.assertSignedIn).toThrow('sign_in_required');
  expect(owner.is(await signedInAccount())).toBe(false);
});
