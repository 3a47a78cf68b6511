/** Lists everything below a folder, for `find-files.ts` and `search-text.ts`, and compares names with a pattern. */
import type { Dirent } from 'node:fs';
import { readdir } from 'node:fs/promises';
import { join, sep } from 'node:path';
import { setImmediate as letOthersRun } from 'node:timers/promises';
import { fitsWildcards, holdsWildcard } from '../../foundation/wildcards.ts';
import { placeToOpen, type Allowed } from '../kind-row.ts';
import { withinApproval, type VisitRule } from './within-approval.ts';

export const LONGEST_STRETCH_MS = 6;
/** How many folders are read at once, which is many times as fast as one by one. */
const FOLDERS_AT_ONCE = 128;
/** How many entries are yielded at once. To check more of them by the permission rules would hold up the windows. */
const STEPS_AT_ONCE = 256;

/** Folders of programs and of the system. Searches for names and searches for text skip them. */
export const NOT_LOOKED_INTO_FOR_NAMES = new Set([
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
]);

export interface Walk extends VisitRule {
  /** The folder as the agent named it. The paths of found files begin with this text. */
  root: string;
  /** The root's real path. */
  place: string;
  signal: AbortSignal;
}

export interface Found {
  entry: Dirent;
  /** The path that the agent is told. */
  path: string;
  /** The real path, for judging and opening the file. */
  place: string;
}

/** An entry, or the reason why a folder is skipped. */
export type Step = Found | 'policy' | 'unreadable' | 'excluded';

export function approvedWalk(allowed: Allowed): Walk {
  const { request, signal } = allowed;
  const place = placeToOpen(allowed);
  return { root: request.path ?? place, place, signal, ...withinApproval(request, place) };
}

/** Yields the entries below a folder in groups, level by level, and why folders were skipped. Follows no links. */
export async function* stepsBelow(walk: Walk, neverEntered: ReadonlySet<string>): AsyncGenerator<Step[]> {
  const pace = makePace(walk.signal);
  const folders = [{ path: walk.root, place: walk.place }];
  let steps: Step[] = [];
  while (folders.length) {
    await pace();
    const taken = folders.splice(0, FOLDERS_AT_ONCE);
    const open = walk.openFolders(taken.map(({ place }) => place));
    const listings = await Promise.all(
      taken.map(async (folder) => ({
        folder,
        entries: open.has(folder.place) ? await list(folder.place) : ('policy' as const),
      })),
    );
    for (const { folder, entries } of listings) {
      if (typeof entries === 'string') {
        steps.push(entries);
        continue;
      }
      const [pathStart, placeStart] = [join(folder.path, sep), join(folder.place, sep)];
      for (const entry of entries) {
        const found = { entry, path: pathStart + entry.name, place: placeStart + entry.name };
        steps.push(found);
        if (entry.isDirectory()) {
          if (neverEntered.has(entry.name.toLowerCase())) steps.push('excluded');
          else folders.push(found);
        }
        if (steps.length < STEPS_AT_ONCE) continue;
        yield steps;
        steps = [];
        await pace();
      }
    }
    // yielded before the next folders are read, because these may take long or not be needed
    if (steps.length) yield steps;
    steps = [];
  }
}

const list = (folder: string) => readdir(folder, { withFileTypes: true }).catch(() => 'unreadable' as const);

/** The paths of plain files with a matching name. */
export function filesAmong(steps: Step[], fitsName: (name: string) => boolean): string[] {
  const places = [];
  for (const step of steps) {
    if (typeof step !== 'string' && step.entry.isFile() && fitsName(step.entry.name)) places.push(step.place);
  }
  return places;
}

/**
 * Returns a test for file names that ignores letter case. A pattern with "*" or "?" must match the whole name; any
 * other text may be anywhere in the name.
 */
export function fileNamePattern(glob: string): (name: string) => boolean {
  const wanted = glob.trim();
  if (!holdsWildcard(wanted)) {
    const part = wanted.toLowerCase();
    return (name) => name.toLowerCase().includes(part);
  }
  const pattern = wanted.replace(/\*+/g, '*');
  // shorter names can't match, so the slow comparison isn't needed for them
  const leastLength = [...pattern.replaceAll('*', '')].length;
  // names without all these parts can't match either
  const fixedParts = pattern.toLowerCase().split(/[*?]/);
  return (name) => {
    const lowered = name.toLowerCase();
    const mayFit = name.length >= leastLength && fixedParts.every((part) => lowered.includes(part));
    return mayFit && fitsWildcards(pattern, name);
  };
}

/** Returns a function for long searches to call. It pauses now and then: the same thread serves the windows. */
export function makePace(signal: AbortSignal) {
  let since = performance.now();
  return async () => {
    signal.throwIfAborted();
    if (performance.now() - since < LONGEST_STRETCH_MS) return;
    await letOthersRun();
    since = performance.now();
  };
}
