/** Finds files by name and age, without reading their content. */
import { lstat, type Stats } from 'node:fs';
import { stat } from 'node:fs/promises';
import { asCount, textOrJson } from '../../foundation/outside-values.ts';
import type { KindRow } from '../kind-row.ts';
import type { OutboxAction } from '../outbox-action.ts';
import { requiredPath } from './file-targets.ts';
import {
  approvedWalk,
  fileNamePattern,
  filesAmong,
  NOT_LOOKED_INTO_FOR_NAMES,
  stepsBelow,
  type Walk,
} from './folder-walk.ts';

const MAX_RESULTS = 200;
const MAX_ENTRIES = 20_000;
const MAX_MS = 5000;

export const findFiles: KindRow = {
  request: ({ payload }) => ({ path: requiredPath(payload.root, 'root is required') }),
  subject: ({ action, request }) =>
    [request.path, textOrJson(action.payload.name_glob)].filter(Boolean).join('\n'),
  execute: async (allowed) => findByName(approvedWalk(allowed), allowed.action.payload),
};

export async function findByName(
  walk: Walk,
  payload: OutboxAction['payload'],
  { maxEntries = MAX_ENTRIES, maxMs = MAX_MS } = {},
) {
  if (!(await stat(walk.place)).isDirectory()) throw new Error('root is not a folder');
  const fitsName = fileNamePattern(textOrJson(payload.name_glob));
  const since = earliestTime(payload.modified_since);
  const limit = asCount(payload.max_results, { usual: 50, most: MAX_RESULTS });
  const deadline = performance.now() + maxMs;

  const matches: { path: string; size: number; modified: string }[] = [];
  const skipped = { unreadable: 0, excluded: 0, links: 0, policy: 0 };
  let scanned = 0;

  /** Returns why the search ended early; undefined if the search is complete. */
  async function collect() {
    for await (const steps of stepsBelow(walk, NOT_LOOKED_INTO_FOR_NAMES)) {
      const files = filesAmong(steps, fitsName);
      const details = await detailsOf(files, walk.openFiles(files));
      for (const step of steps) {
        if (typeof step === 'string') {
          skipped[step]++;
          continue;
        }
        if (++scanned > maxEntries) return 'too_many_entries';
        if (performance.now() > deadline) return 'took_too_long';
        if (step.entry.isSymbolicLink()) skipped.links++;
        const found = details.size ? details.get(step.place) : undefined;
        if (typeof found === 'string') skipped[found]++;
        else if (found && found.mtimeMs >= since) {
          if (matches.length === limit) return 'max_results';
          matches.push({ path: step.path, size: found.size, modified: found.mtime.toISOString() });
        }
      }
    }
    return Object.values(skipped).some(Boolean) ? 'skipped_entries' : undefined;
  }

  const stopped_by = await collect();
  matches.sort((a, b) => Date.parse(b.modified) - Date.parse(a.modified));
  const result = { root: walk.root, matches, count: matches.length, scanned, complete: !stopped_by, skipped };
  if (!stopped_by) return result;
  const note =
    stopped_by === 'max_results'
      ? `There are more matches than the ${limit} returned. Narrow the name or the folder.`
      : 'The search stopped before it covered the whole folder, so a file missing from this list may still exist. Search a narrower folder.';
  return { ...result, stopped_by, note };
}

/**
 * Looks up the sizes and times of the files that agents may read (`open`); the others get "policy". Uses callbacks,
 * since a promise for each file would take longer.
 */
function detailsOf(files: string[], open: ReadonlySet<string>) {
  const details = new Map<string, Stats | 'policy' | 'unreadable'>();
  return new Promise<typeof details>((resolve) => {
    let awaited = open.size;
    for (const file of files) if (!open.has(file)) details.set(file, 'policy');
    for (const file of open) {
      lstat(file, (failure, found) => {
        details.set(file, failure ? 'unreadable' : found);
        if (--awaited === 0) resolve(details);
      });
    }
    if (!awaited) resolve(details);
  });
}

function earliestTime(given: unknown): number {
  if (!given) return -Infinity;
  const time = Date.parse(textOrJson(given));
  if (Number.isNaN(time)) throw new Error('modified_since is not a date (use 2026-09-01 or a full ISO time)');
  return time;
}
