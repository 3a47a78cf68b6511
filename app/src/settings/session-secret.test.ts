import { existsSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { beforeEach, expect, test } from 'vitest';
import type { SecretStorage } from '../foundation/secret-storage.ts';
import {
  clearSession,
  loadSessionSecret,
  openSessionSecret,
  saveSessionSecret,
  secretStorageMode,
} from './session-secret.ts';
import { loadConfig, openSettings, saveConfig } from './settings-record.ts';

const keyring = (key: string): SecretStorage => ({
  available: () => true,
  encrypt: (text) => Buffer.from(key + Buffer.from(text).toString('base64')),
  decrypt(bytes) {
    if (!bytes.toString().startsWith(key)) throw new Error('another key');
    return Buffer.from(bytes.toString().slice(key.length), 'base64').toString();
  },
});
const noKeyring: SecretStorage = {
  ...keyring(''),
  available() {
    throw new Error('no bus');
  },
};

let profile: string;
let file: string;
/** Opens the secret as a new launch of the app does. */
const launch = (storage: SecretStorage) => openSessionSecret(profile, storage);
beforeEach(() => {
  profile = mkdtempSync(join(tmpdir(), 'secret-'));
  file = join(profile, 'session.bin');
  openSettings(profile);
});

test('an encrypted secret outlives the launch and is never on disk in the clear', () => {
  launch(keyring('k'));
  expect(saveSessionSecret('söcret')).toBe('encrypted');
  expect(readFileSync(file, 'utf8')).not.toContain('cret');
  launch(keyring('k'));
  expect(secretStorageMode()).toBe('none');
  expect(loadSessionSecret()).toBe('söcret');
  expect(secretStorageMode()).toBe('encrypted');
});

test('without a keyring the secret lasts one launch, and an older file goes', () => {
  launch(keyring('k'));
  saveSessionSecret('old');
  launch(noKeyring);
  expect(saveSessionSecret('new')).toBe('memory');
  expect(existsSync(file)).toBe(false);
  expect([loadSessionSecret(), secretStorageMode()]).toEqual(['new', 'memory']);
  launch(noKeyring);
  expect(loadSessionSecret()).toBe('');
});

test("a secret of another key reads as none and isn't destroyed", () => {
  launch(keyring('one'));
  saveSessionSecret('secret');
  launch(keyring('two'));
  expect([loadSessionSecret(), secretStorageMode()]).toEqual(['', 'none']);
  launch(keyring('one'));
  expect(loadSessionSecret()).toBe('secret');
});

test.each([
  { content: 'plain:sécret', storage: keyring('k'), secret: 'sécret', mode: 'encrypted', kept: true },
  { content: 'plain:sécret', storage: noKeyring, secret: 'sécret', mode: 'memory', kept: false },
  { content: 'plain:', storage: keyring('k'), secret: '', mode: 'none', kept: false },
])('an unencrypted file "$content" ends as $mode', ({ content, storage, secret, mode, kept }) => {
  writeFileSync(file, content);
  launch(storage);
  expect([loadSessionSecret(), secretStorageMode(), existsSync(file)]).toEqual([secret, mode, kept]);
  if (kept) expect(readFileSync(file, 'utf8')).not.toContain('plain:');
});

test('clearing forgets the secret and keeps the settings', () => {
  launch(keyring('k'));
  saveSessionSecret('secret');
  saveConfig({ ui_language: 'he' });
  clearSession();
  expect([loadSessionSecret(), secretStorageMode(), existsSync(file)]).toEqual(['', 'none', false]);
  expect(loadConfig()).toEqual({ ui_language: 'he' });
});
