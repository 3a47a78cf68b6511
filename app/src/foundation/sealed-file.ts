/** Small private JSON files, encrypted if this computer can. */
import { readFileSync } from 'node:fs';
import { replaceFile } from './json-file.ts';
import type { SecretStorage } from './secret-storage.ts';

/** The first byte of a file that isn't encrypted. */
const BRACE = '{'.charCodeAt(0);

/** The file's content; undefined if the file is missing or can't be read. Check `isLocked` first. */
export function readSealed(file: string, secrets: SecretStorage): unknown {
  try {
    const bytes = readFileSync(file);
    return JSON.parse(bytes[0] === BRACE ? bytes.toString() : secrets.decrypt(bytes));
  } catch {
    return undefined;
  }
}

/**
 * Whether the file is encrypted and the keyring isn't open yet: it may be slow, or the owner unlocks it later. Read the
 * file then, and don't write it before.
 */
export function isLocked(file: string, secrets: SecretStorage): boolean {
  if (secrets.available()) return false;
  try {
    const [first = BRACE] = readFileSync(file);
    return first !== BRACE;
  } catch {
    return false; // the file is missing, or can't be read even with the keyring
  }
}

/** Writes the file, encrypted if possible. Never fails: the work can go on without the file. */
export function writeSealed(file: string, secrets: SecretStorage, content: object) {
  const text = JSON.stringify(content);
  try {
    replaceFile(file, secrets.available() ? encrypted(text, secrets) : text);
  } catch (failure) {
    console.error('What is on its way was not noted:', failure);
  }
}

/** Encrypted bytes begin at random, so one time in 256 with a brace. The file would then be taken for a plain one. */
function encrypted(text: string, secrets: SecretStorage): Buffer {
  const bytes = secrets.encrypt(text);
  return bytes[0] === BRACE ? encrypted(text, secrets) : bytes;
}
