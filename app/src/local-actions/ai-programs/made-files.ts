/** Finds the files that a job created or changed in its work folder, by listing the folder before and after. */
import { lstat, readdir } from 'node:fs/promises';
import { join, relative } from 'node:path';

export interface MadeFile {
  path: string;
  /** The file's path within the work folder. */
  name: string;
  bytes: number;
  new: boolean;
}

export interface Snapshot {
  folder: string;
  at: number;
  files: Map<string, { size: number; mtimeMs: number }>;
}

const MOST_FILES = 6000;
const DEEPEST = 4;
const MOST_MADE = 60;
/** How many files are looked up at once; few enough not to delay other work. */
const LOOKS_AT_ONCE = 32;
const REBUILDABLE = /^(node_modules|\.git|\.?venv|__pycache__|\.next|dist-\w+)$/;
/** The names of the files that tell an AI program its task. A job writes such a file into its work folder. */
const BRIEF = /^\.zevovozo-task-.+\.md$/;

export const briefName = (jobId: string) => `.zevovozo-task-${jobId}.md`;

/** Lists the folder's files. Doesn't follow links, and skips files and folders that can't be read. */
export async function snapshot(folder: string): Promise<Snapshot> {
  const at = Date.now();
  const files: Snapshot['files'] = new Map();
  async function note(path: string) {
    const found = await lstat(path).catch(() => undefined);
    if (found) files.set(path, { size: found.size, mtimeMs: found.mtimeMs });
  }
  async function enter(here: string, depth: number) {
    const entries = await readdir(here, { withFileTypes: true }).catch(() => []);
    const plain = entries.filter((entry) => entry.isFile() && !BRIEF.test(entry.name));
    const wanted = plain.slice(0, MOST_FILES - files.size);
    while (wanted.length)
      await Promise.all(wanted.splice(0, LOOKS_AT_ONCE).map(({ name }) => note(join(here, name))));
    for (const entry of entries) {
      if (depth === DEEPEST || files.size >= MOST_FILES) return;
      if (entry.isDirectory() && !REBUILDABLE.test(entry.name))
        await enter(join(here, entry.name), depth + 1);
    }
  }
  await enter(folder, 0);
  return { folder, at, files };
}

export async function madeFiles(before: Snapshot): Promise<MadeFile[]> {
  const sawAll = before.files.size < MOST_FILES;
  const made: MadeFile[] = [];
  for (const [path, { size, mtimeMs }] of (await snapshot(before.folder)).files) {
    const old = before.files.get(path);
    // if the list from before the job reached its limit, a file missing from it may be old, and must not be uploaded as
    // the job's
    const isMade = old ? old.size !== size || old.mtimeMs !== mtimeMs : sawAll || mtimeMs >= before.at;
    if (isMade) made.push({ path, name: relative(before.folder, path), bytes: size, new: !old });
  }
  return made.sort((a, b) => a.name.localeCompare(b.name)).slice(0, MOST_MADE);
}
