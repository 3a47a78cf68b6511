/** Which of a folder's files are worth saving, within bounds. Links are never followed. */
import { lstat, readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { appDataFolder } from '../permissions/protected-places.ts';

const MB = 1024 * 1024;
const LARGEST_FILE = 25 * MB;
const MOST_EXCLUDED = 2000;

export const COPY_BOUNDS = { files: 4000, bytes: 200 * MB };
export type SurveyBounds = typeof COPY_BOUNDS;

/** Heavy, and rebuilt or fetched again: never walked, copied, restored or removed. */
const NEVER_SURVEYED = new Set(
  `node_modules .git .hg .svn dist build out .next .nuxt .venv venv __pycache__ .pytest_cache
   target vendor .gradle .idea bin obj .cache coverage`.split(/\s+/),
);

export interface SurveyedFile {
  /** With the system's separator. */
  rel: string;
  size: number;
  mtimeMs: number;
}

export interface FolderSurvey {
  /** False when the walk stopped at a bound; the file that crossed it is the last of `files`. */
  complete: boolean;
  files: SurveyedFile[];
  bytes: number;
  /** The first 2,000 files that were left out for being over 25 MB. */
  excluded: SurveyedFile[];
  excluded_complete: boolean;
}

/** `folder` is a real path. What can't be read is passed over. */
export async function survey(folder: string, bounds: SurveyBounds = COPY_BOUNDS): Promise<FolderSurvey> {
  const found: FolderSurvey = { complete: true, files: [], bytes: 0, excluded: [], excluded_complete: true };
  for await (const file of filesBelow(folder, '', appDataFolder())) {
    if (file.size > LARGEST_FILE) {
      if (found.excluded.length < MOST_EXCLUDED) found.excluded.push(file);
      else found.excluded_complete = false;
      continue;
    }
    found.files.push(file);
    found.bytes += file.size;
    if (found.files.length > bounds.files || found.bytes > bounds.bytes) return { ...found, complete: false };
  }
  return found;
}

/** A work folder may hold the app's own data: a copy would expose the sign-in, a restore would undo the policy. */
async function* filesBelow(root: string, below: string, appData: string): AsyncGenerator<SurveyedFile> {
  if (join(root, below) === appData) return;
  for (const entry of await readdir(join(root, below), { withFileTypes: true }).catch(() => [])) {
    const [rel, name] = [join(below, entry.name), entry.name.toLowerCase()];
    if (entry.isDirectory()) {
      if (!NEVER_SURVEYED.has(name)) yield* filesBelow(root, rel, appData);
    } else if (name !== '.git') {
      const found = await lstat(join(root, rel)).catch(() => undefined);
      if (found?.isFile()) yield { rel, size: found.size, mtimeMs: found.mtimeMs };
    }
  }
}
