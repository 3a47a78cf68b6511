/** Finds folders in which a program keeps files encrypted, with their names. */
import { dirname, join } from 'node:path';
import { existsSync } from '../foundation/exact-names.ts';

/** Files that lie at the top of such folders. */
const MARKS = ['gocryptfs.conf', '.encfs6.xml', 'vault.cryptomator', 'masterkey.cryptomator', 'cryfs.config'];

/** Whether a file has an encrypted name: under another name, such as one with a number, its program wouldn't show it. */
export function hasEncryptedName(path: string): boolean {
  for (let place = dirname(path); place !== dirname(place); place = dirname(place))
    if (MARKS.some((name) => existsSync(join(place, name)))) return true;
  return false;
}
