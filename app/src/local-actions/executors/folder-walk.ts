/** The walk below a folder that both searches take, and the pattern by which they pick files. */
import type { Dirent } from 'node:fs';
import { readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { setImmediate as letOthersRun } from 'node:timers/promises';
import { fitsWildcards, holdsWildcard } from '../../foundation/wildcards.ts';
import { placeToOpen, type Allowed } from '../kind-row.ts';
import { withinApproval, type VisitRule } from './within-approval.ts';

const LONGEST_STRETCH_MS = 8;

export interface Walk extends VisitRule {
  /** As the agent named it; what is found is named below it. */
  root: string;
  /** Where the root really is. */
  place: string;
  signal: AbortSignal;
}

export interface Found {
  entry: Dirent;
  /** For the agent. */
  path: string;
  /** For opening and judging. */
  place: string;
}

export function approvedWalk(allowed: Allowed): Walk {
  const { request, signal } = allowed;
  const place = placeToOpen(allowed);
  return { root: request.path ?? place, place, signal, ...withinApproval(request, place) };
}

/** Every entry, breadth first, never through a link. Folders that are not entered are counted in `skipped`. */
export async function* entriesBelow(
  { root, place, signal, mayVisit }: Walk,
  neverEntered: ReadonlySet<string>,
  skipped: Record<'policy' | 'unreadable' | 'excluded', number>,
): AsyncGenerator<Found> {
  const pace = makePace(signal);
  const folders = [{ path: root, place }];
  for (const folder of folders) {
    await pace();
    if (!mayVisit(folder.place)) {
      skipped.policy++;
      continue;
    }
    const entries = await readdir(folder.place, { withFileTypes: true }).catch(
      () => void skipped.unreadable++,
    );
    for (const entry of entries ?? []) {
      await pace();
      const found = { entry, path: join(folder.path, entry.name), place: join(folder.place, entry.name) };
      yield found;
      if (!entry.isDirectory()) continue;
      if (neverEntered.has(entry.name.toLowerCase())) skipped.excluded++;
      else folders.push(found);
    }
  }
}

/** With "*" or "?" the whole name must fit; without, a name that contains the pattern. Letter case is ignored. */
export function fileNamePattern(glob: string): (name: string) => boolean {
  const wanted = glob.trim();
  if (!holdsWildcard(wanted)) {
    const part = wanted.toLowerCase();
    return (name) => name.toLowerCase().includes(part);
  }
  const pattern = wanted.replace(/\*+/g, '*');
  const leastLength = [...pattern.replaceAll('*', '')].length; // spares a hostile pattern's work on every name
  return (name) => name.length >= leastLength && fitsWildcards(pattern, name);
}

/** The windows are served by this same thread, and entries that need no file call would never let go of it. */
function makePace(signal: AbortSignal) {
  let since = performance.now();
  return async () => {
    signal.throwIfAborted();
    if (performance.now() - since < LONGEST_STRETCH_MS) return;
    await letOthersRun();
    since = performance.now();
  };
}
