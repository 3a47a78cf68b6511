import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { practiceAccounts, startPracticePlatform } from '../../../practice-platform/index.ts';
import { openSessionSecret, saveSessionSecret } from '../settings/session-secret.ts';
import { openSettings } from '../settings/settings-record.ts';
import { makeShellInMemory } from '../shell/in-memory.ts';
import { useShell } from '../shell/index.ts';
import { openCheckpoint } from './checkpoint.ts';
import { makeCaptureService } from './service.ts';

test('a paused capture that can’t be made ready is not taken for none, or the next would take its place', async () => {
  const platform = await startPracticePlatform();
  onTestFinished(() => platform.stop());
  vi.stubEnv('QV_DESKTOP_PLATFORM', platform.address);
  onTestFinished(() => void vi.unstubAllEnvs());
  const shell = makeShellInMemory();
  useShell(shell);
  const profile = shell.app.folder('profile');
  openSettings(profile);
  openSessionSecret(profile, shell.secrets);
  const { email, id } = practiceAccounts[0]!;
  saveSessionSecret(platform.sessionToken(email));
  const store = await openCheckpoint(join(profile, 'switching'), `${platform.address}:${id}`);
  await store.set({ switching_state: { origin: 'https://shop.example', current: '' } });

  const service = makeCaptureService({
    ...{ buildFolder: join(profile, 'missing'), pagesFolder: '', theme: async () => '' },
    onReturn() {},
    onPaused() {},
  });
  await expect(service.status()).rejects.toThrow('ENOENT');
  await expect(service.open('https://other.example/')).rejects.toThrow('ENOENT');
  await expect(service.status()).rejects.toThrow('ENOENT');
});
