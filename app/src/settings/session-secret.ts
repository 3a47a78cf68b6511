/** The secret of the platform session, encrypted by the operating system, or kept in memory only. */
import { readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { replaceFile } from '../foundation/json-file.ts';
import type { SecretStorage } from '../foundation/secret-storage.ts';
import type { SecretStorageMode } from '../shared/records/basics.ts';
import { loadConfig, saveConfig } from './settings-record.ts';

/** The prefix of secrets that older versions stored unencrypted. */
const PLAIN = 'plain:';

let file = '';
let storage: SecretStorage | undefined;
let memorySecret = '';
let storageMode: SecretStorageMode = 'none';
let platform: (() => string) | undefined;

/** Prepares the secret's storage. A stored secret is only used for the platform that issued it (`currentPlatform`). */
export function openSessionSecret(
  profileFolder: string,
  secretStorage: SecretStorage,
  currentPlatform?: () => string,
) {
  platform = currentPlatform;
  file = join(profileFolder, 'session.bin');
  storage = secretStorage;
  memorySecret = '';
  storageMode = 'none';
}

/** Saves a new secret. An empty secret removes the stored one. */
export function saveSessionSecret(secret: string): SecretStorageMode {
  memorySecret = secret;
  if (secret && platform) {
    // the old platform's secret is removed first, so that after a crash it isn't taken for the new platform's
    if (wasSignedInElsewhere()) rmSync(file, { force: true });
    saveConfig({ session_platform: platform() });
  }
  if (secret && storage && canEncrypt()) {
    replaceFile(file, storage.encrypt(secret));
    storageMode = 'encrypted';
  } else {
    rmSync(file, { force: true });
    storageMode = secret ? 'memory' : 'none';
  }
  return storageMode;
}

/** The stored secret. Empty if there is none for this platform, or if it can't be decrypted. */
export function loadSessionSecret(): string {
  if (memorySecret) return memorySecret;
  let bytes: Buffer;
  try {
    bytes = readFileSync(file);
  } catch {
    return '';
  }
  if (bytes.subarray(0, PLAIN.length).toString('latin1') === PLAIN) {
    const secret = bytes.subarray(PLAIN.length).toString('utf8');
    saveSessionSecret(secret);
    return secret;
  }
  if (wasSignedInElsewhere()) return '';
  try {
    memorySecret = storage?.decrypt(bytes) ?? '';
  } catch {
    return '';
  }
  storageMode = memorySecret ? 'encrypted' : 'none';
  return memorySecret;
}

/** Whether the last sign-in was to another platform than the present one. */
export function wasSignedInElsewhere(): boolean {
  const { session_platform } = loadConfig();
  return Boolean(session_platform && platform && session_platform !== platform());
}

export function clearSession() {
  saveSessionSecret('');
}

/** Where the loaded secret is stored; "none" while no secret is loaded. */
export function secretStorageMode(): SecretStorageMode {
  if (!memorySecret) return 'none';
  if (storageMode === 'none') storageMode = canEncrypt() ? 'encrypted' : 'memory';
  return storageMode;
}

function canEncrypt(): boolean {
  try {
    return storage?.available() ?? false;
  } catch {
    return false;
  }
}
