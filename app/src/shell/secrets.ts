// Encrypts secrets with a key from the system's keyring. The key is read once at the start, since the keyring is slow.
import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto';
import { createRequire } from 'node:module';
import { join } from 'node:path';
import { inTime } from '../foundation/in-time.ts';
import { loaderRecord } from '../foundation/loader-record.ts';
import type { SecretStorage } from '../foundation/secret-storage.ts';
import type { Keyring } from './desktop/secret-service.ts';

const longestWait = 2000;
const cipher = 'aes-256-gcm';
const nonceLength = 12;
const tagLength = 16;

/** Waits at most two seconds for the keyring. If the keyring is unlocked later, secrets become available then. */
export async function openSecrets(profile: string): Promise<SecretStorage> {
  let key: Buffer | null = null;
  const asked = keptKey(profile).then(
    (kept) => void (key = kept),
    () => {}, // secrets aren't available: there is no keyring, or the owner keeps it locked
  );
  await inTime(longestWait, asked);

  const currentKey = () => {
    if (!key) throw new Error('No keyring is available');
    return key;
  };
  return {
    available: () => key !== null,
    encrypt(text) {
      const nonce = randomBytes(nonceLength);
      const seal = createCipheriv(cipher, currentKey(), nonce);
      const sealed = Buffer.concat([seal.update(text, 'utf8'), seal.final()]);
      return Buffer.concat([nonce, seal.getAuthTag(), sealed]);
    },
    decrypt(bytes) {
      const [nonce, rest] = [bytes.subarray(0, nonceLength), bytes.subarray(nonceLength)];
      const open = createDecipheriv(cipher, currentKey(), nonce, { authTagLength: tagLength });
      open.setAuthTag(rest.subarray(0, tagLength));
      return Buffer.concat([open.update(rest.subarray(tagLength)), open.final()]).toString('utf8');
    },
  };
}

async function keptKey(profile: string): Promise<Buffer> {
  const keyring = await openKeyring(profile);
  try {
    const kept = await keyring.read();
    if (kept) return kept;
    const key = randomBytes(32);
    await keyring.write(key);
    return key;
  } finally {
    keyring.close();
  }
}

/** The package for the system's keyring, from the installation: updates don't contain native code. */
export function keyringPackage(): typeof import('@napi-rs/keyring') {
  const installation = loaderRecord()?.installation;
  return createRequire(installation ? join(installation, 'package.json') : import.meta.url)(
    '@napi-rs/keyring',
  );
}

async function openKeyring(profile: string): Promise<Keyring> {
  const app = 'zevovozo-desktop';
  if (process.platform === 'linux') {
    const { openSecretService } = await import('./desktop/secret-service.ts');
    return openSecretService(app, { application: app, profile });
  }
  const { AsyncEntry } = keyringPackage();
  const entry = new AsyncEntry(app, profile);
  return {
    async read() {
      const kept = await entry.getSecret();
      return kept && Buffer.from(kept);
    },
    write: (key) => entry.setSecret(key),
    close() {},
  };
}
