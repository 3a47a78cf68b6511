/** Small files whose content nobody else shall read: encrypted where this computer can. */
import { readFileSync } from 'node:fs';
import { replaceFile } from './json-file.ts';
import type { SecretStorage } from './secret-storage.ts';

/** Nothing for a file that is missing or makes no sense. */
export function readSealed(file: string, secrets: SecretStorage): unknown {
  try {
    const bytes = readFileSync(file);
    return JSON.parse(bytes[0] === 0x7b ? bytes.toString() : secrets.decrypt(bytes));
  } catch {
    return undefined;
  }
}

/** A record. On a full disk only the console hears of it: what is noted so keeps nobody from going on. */
export function writeSealed(file: string, secrets: SecretStorage, content: object) {
  const text = JSON.stringify(content);
  try {
    replaceFile(file, secrets.available() ? secrets.encrypt(text) : text);
  } catch (failure) {
    console.error('What is on its way was not noted:', failure);
  }
}
