/** Small private JSON files, encrypted if this computer can. */
import { readFileSync } from 'node:fs';
import { replaceFile } from './json-file.ts';
import type { SecretStorage } from './secret-storage.ts';

/** The file's content; undefined if the file is missing or can't be read. */
export function readSealed(file: string, secrets: SecretStorage): unknown {
  try {
    const bytes = readFileSync(file);
    return JSON.parse(bytes[0] === 0x7b ? bytes.toString() : secrets.decrypt(bytes));
  } catch {
    return undefined;
  }
}

/** Writes the file, encrypted if possible. Never fails: the work can go on without the file. */
export function writeSealed(file: string, secrets: SecretStorage, content: object) {
  const text = JSON.stringify(content);
  try {
    replaceFile(file, secrets.available() ? secrets.encrypt(text) : text);
  } catch (failure) {
    console.error('What is on its way was not noted:', failure);
  }
}
