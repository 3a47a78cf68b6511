/**
 * On a new computer, the owner's home folder may have another path. The paths in the app's records then lead to the new
 * one: undo, restores and open private copies would otherwise look for the old one for ever.
 */
import { existsSync, readdirSync, readFileSync } from 'node:fs';
import { join, sep } from 'node:path';
import { replaceFile } from '../foundation/json-file.ts';
import { loadConfig, saveConfig } from './settings-record.ts';

/** Returns whether the home folder has moved since the last start. Call this before anything reads the other records. */
export function followHome(profile: string, home: string): boolean {
  const { home: before } = loadConfig();
  if (before === home) return false;
  const hasMoved = before !== undefined && !existsSync(before);
  if (hasMoved) for (const file of recordsIn(profile)) renameHome(file, before, home);
  saveConfig({ home }); // last, so that a start that was cut off is made up for by the next one
  return hasMoved;
}

function recordsIn(profile: string): string[] {
  const points = join(profile, 'checkpoints');
  const folders = [profile, ...(existsSync(points) ? readdirSync(points).map((id) => join(points, id)) : [])];
  return folders.flatMap((folder) =>
    readdirSync(folder).flatMap((name) => (/\.jsonl?$/.test(name) ? join(folder, name) : [])),
  );
}

/** Changes the texts that are a path in the home folder. A command that only contains one stays as it was. */
function renameHome(file: string, before: string, home: string) {
  const beginningOf = (path: string) => JSON.stringify(path + sep).slice(0, -1);
  const text = readFileSync(file, 'utf8');
  const renamed = text
    .replaceAll(beginningOf(before), () => beginningOf(home))
    .replaceAll(JSON.stringify(before), () => JSON.stringify(home));
  if (renamed !== text) replaceFile(file, renamed);
}
