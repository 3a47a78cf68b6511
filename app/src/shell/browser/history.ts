// The browser keeps lists of its own of what was visited and downloaded. They can only go while it doesn't run.
import { existsSync, readdirSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { replaceFile } from '../../foundation/json-file.ts';

/** By the beginnings of their names: a database has its journal beside it. */
const LISTS = [
  'History',
  'Visited Links',
  'Top Sites',
  'Favicons',
  'Shortcuts',
  'Sessions',
  'Network Action Predictor',
  'DIPS',
  'Site Characteristics Database',
  'Download Service',
  'shared_proto_db',
];

const wishFile = (profile: string) => join(profile, 'forget-history');

export function wishHistoryGone(profile: string) {
  replaceFile(wishFile(profile), '');
}

/** After the browser has ended, and for the case of a kill before it starts. Never fails: the wish then stays. */
export function forgetHistoryIfWished(profile: string) {
  if (!existsSync(wishFile(profile))) return;
  const folder = join(profile, 'browser', 'Default');
  try {
    for (const name of existsSync(folder) ? readdirSync(folder) : []) {
      if (LISTS.some((list) => name.startsWith(list)))
        rmSync(join(folder, name), { recursive: true, force: true });
    }
    rmSync(wishFile(profile));
  } catch (failure) {
    console.error(`The browser's history was not removed: ${(failure as Error).message}`);
  }
}
