/** The lines that hold a text or fit a pattern, in all files below a folder. */
import { constants } from 'node:fs';
import { open, stat } from 'node:fs/promises';
import { asCount, asText } from '../../foundation/outside-values.ts';
import { MAX_TEXT_BYTES } from '../../foundation/text-file.ts';
import { cut } from '../../shared/cut.ts';
import type { KindRow } from '../kind-row.ts';
import type { OutboxAction } from '../outbox-action.ts';
import { requiredPath } from './file-targets.ts';
import { approvedWalk, entriesBelow, fileNamePattern, type Walk } from './folder-walk.ts';
import { lineSearch } from './line-search.ts';

const MAX_FILES = 20_000;
const MAX_MS = 8000;
const NO_FOLDER = 'root must be a folder';

const NOT_SEARCHED_FOR_TEXT = new Set([
  'node_modules',
  '.git',
  '.hg',
  '.svn',
  '$recycle.bin',
  'system volume information',
  '__pycache__',
  '.venv',
  'venv',
  '.cache',
  'dist',
  'build',
  '.next',
]);

export const searchText: KindRow = {
  request: ({ payload }) => ({ path: requiredPath(payload.root, NO_FOLDER) }),
  subject: ({ action, request }) => `${request.path}\n${asText(action.payload.query)}`,
  execute: async (allowed) => searchInFiles(approvedWalk(allowed), allowed.action.payload),
};

export async function searchInFiles(
  walk: Walk,
  payload: OutboxAction['payload'],
  { maxFiles = MAX_FILES, maxMs = MAX_MS } = {},
) {
  if (!(await stat(walk.place)).isDirectory()) throw new Error(NO_FOLDER);
  const search = lineSearch(asText(payload.query), payload.regex === true);
  const fitsName = fileNamePattern(asText(payload.name_glob));
  const limit = asCount(payload.max_results, { usual: 80, most: 300 });
  const deadline = performance.now() + maxMs;

  const matches: { path: string; line: number; text: string }[] = [];
  const skipped = { policy: 0, large: 0, unreadable: 0, excluded: 0 };
  let files_read = 0;

  /** Answers why not everything was looked at. */
  async function collect() {
    for await (const { entry, path, place } of entriesBelow(walk, NOT_SEARCHED_FOR_TEXT, skipped)) {
      if (performance.now() > deadline) return 'took_too_long';
      if (!entry.isFile() || !fitsName(entry.name)) continue;
      const isAllowed = walk.mayVisitFile(place);
      if (isAllowed && ++files_read > maxFiles) return 'too_many_files';
      const lines = isAllowed ? await readLines(place).catch(() => 'unreadable' as const) : 'policy';
      if (typeof lines === 'string') skipped[lines]++;
      else {
        const stop = await collectFrom(path, lines);
        if (stop) return stop;
      }
    }
    return skipped.policy || skipped.large || skipped.unreadable ? 'skipped_files' : undefined;
  }

  async function collectFrom(path: string, lines: string[]) {
    for await (const indexes of search(lines)) {
      for (const index of indexes) {
        if (matches.length === limit) return 'max_results';
        matches.push({ path, line: index + 1, text: cut(lines[index]?.trim(), 300) });
      }
      walk.signal.throwIfAborted();
      if (performance.now() > deadline) return 'took_too_long';
    }
    return undefined;
  }

  const stopped_by = await collect();
  const note = 'Not every file was looked at, so words missing from this list may still be there.';
  const not_searched = 'built and downloaded folders (node_modules, dist, .git and the like)';
  return {
    root: walk.root,
    matches,
    count: matches.length,
    files_read,
    complete: !stopped_by,
    ...(stopped_by && { stopped_by, skipped, note }),
    ...(skipped.excluded > 0 && { not_searched }),
  };
}

/** A file that is no text has no lines. */
async function readLines(path: string): Promise<string[] | 'large' | 'unreadable'> {
  // since its folder was listed, it may have become a link or a pipe
  const file = await open(path, constants.O_RDONLY | constants.O_NOFOLLOW | constants.O_NONBLOCK);
  try {
    const found = await file.stat();
    if (!found.isFile()) return 'unreadable';
    if (found.size > MAX_TEXT_BYTES) return 'large';
    const bytes = await file.readFile();
    return bytes.subarray(0, 8000).includes(0) ? [] : bytes.toString('utf8').split(/\r?\n/);
  } finally {
    await file.close();
  }
}
