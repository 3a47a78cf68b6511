// Deletes the browser's history of visits and downloads. That is only possible while the browser isn't running.
import { existsSync, readdirSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { replaceFile } from '../../foundation/json-file.ts';

/** Files with the history, by the beginnings of their names. Each database also has a journal with a longer name. */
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

/** Deletes the history if `wishHistoryGone` was called. Call it only while no browser runs. Never fails. */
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
