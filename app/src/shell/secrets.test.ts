// These tests run on a separate bus with a fake keyring.
import { afterAll, afterEach, beforeAll, describe, expect, it, vi } from 'vitest';
import { startPracticeBus, startPracticeKeyring } from '../../../tests/support/practice-desktop.ts';
import { openSecrets } from './secrets.ts';

const bus = await startPracticeBus();
beforeAll(() => void vi.stubEnv('DBUS_SESSION_BUS_ADDRESS', bus?.address));
afterAll(() => {
  vi.unstubAllEnvs();
  bus?.stop();
});

describe.skipIf(!bus)('secrets', () => {
  let keyring: Awaited<ReturnType<typeof startPracticeKeyring>> | undefined;
  afterEach(() => keyring?.stop());

  it('reads after a restart what was encrypted before; no other profile can, nor anyone who changed it', async () => {
    keyring = await startPracticeKeyring();
    const secret = (await openSecrets('/profile')).encrypt('קוד 1');
    const again = await openSecrets('/profile');
    expect(again.decrypt(secret)).toBe('קוד 1');
    const other = await openSecrets('/other');
    expect(() => other.decrypt(secret)).toThrow();
    secret[secret.length - 1]! ^= 1;
    expect(() => again.decrypt(secret)).toThrow();
    expect(() => again.decrypt(Buffer.from('plain:old'))).toThrow();
  });

  it('does not wait long for a locked keyring, and serves once the owner has unlocked it', async () => {
    keyring = await startPracticeKeyring({ locked: true });
    const started = Date.now();
    const secrets = await openSecrets('/profile');
    expect(Date.now() - started).toBeLessThan(2500);
    expect(secrets.available()).toBe(false);
    expect(() => secrets.encrypt('text')).toThrow('No keyring');
    keyring.unlock();
    await expect.poll(() => secrets.available()).toBe(true);
  });

  it('is not available without a keyring, and says so at once', async () => {
    const started = Date.now();
    expect((await openSecrets('/profile')).available()).toBe(false);
    expect(Date.now() - started).toBeLessThan(1000);
  });
});
