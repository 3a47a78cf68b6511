import type { Dirent } from 'node:fs';
import { lstat, readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { textOrJson } from '../../foundation/outside-values.ts';
import { placeToOpen, type KindRow } from '../kind-row.ts';
import { requiredPath } from './file-targets.ts';

const MOST_LISTED = 500;

export const listFolder: KindRow = {
  request: ({ payload }) => ({ path: requiredPath(payload.path) }),
  async execute(allowed) {
    const folder = placeToOpen(allowed);
    const all = await readdir(folder, { withFileTypes: true });
    const entries = await Promise.all(all.slice(0, MOST_LISTED).map((entry) => describe(folder, entry)));
    const total = all.length;
    const files = all.filter((entry) => entry.isFile()).length;
    const folders = all.filter((entry) => entry.isDirectory()).length;

    const listing = { path: textOrJson(allowed.action.payload.path), total, files, folders, entries };
    if (total <= MOST_LISTED) return listing;
    return {
      ...listing,
      truncated: true,
      note: `${total} entries in total (${files} files, ${folders} folders); only the first ${MOST_LISTED} are listed. Use find_files to look for a name.`,
    };
  },
};

async function describe(folder: string, entry: Dirent) {
  const found = entry.isFile() ? await lstat(join(folder, entry.name)).catch(() => undefined) : undefined;
  return { name: entry.name, type: entry.isDirectory() ? 'dir' : 'file', size: found?.size ?? null };
}
