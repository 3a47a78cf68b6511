/** Tells the owner's changes from those of agents. Changes by this app count as an agent's. */
import { join } from 'node:path';
import { lstat } from '../foundation/exact-names.ts';
import { sha256File } from '../foundation/file-digest.ts';
import { pathBelow } from '../foundation/real-path.ts';
import type { ActivityRow } from '../shared/records/activity.ts';
import { newestRows } from './activity-log.ts';
import { changesSince, isSameState, stateNow, type FileState } from './step-changes.ts';
import type { SurveyedFile, SurveyedLink } from './folder-survey.ts';
import { catchUp } from './step-watch.ts';

const MOST_ROWS = 5000;

/**
 * Files that agents' programs made and that are unchanged since. The files' times don't show this, because unpacked and
 * moved files keep old ones.
 */
export async function madeByAgents(
  folder: string,
  since: number,
): Promise<(file: SurveyedFile | SurveyedLink) => boolean> {
  await catchUp();
  const made = new Map<string, FileState>();
  const links = new Map<string, string>();
  for (const step of await changesSince(since, () => true)) {
    for (const [rel, target] of step.beside ? [] : (step.links ?? []))
      links.set(pathBelow(folder, join(step.folder, rel)), target);
    for (const { rel, was, now } of step.files) {
      const place = pathBelow(folder, join(step.folder, rel));
      if (!was && step.conversation_id && !step.beside) made.set(place, now);
      else if (!step.conversation_id || !now) made.delete(place);
      else if (made.has(place)) made.set(place, now);
    }
  }
  return (file) =>
    'target' in file ? links.get(file.rel) === file.target : isSameState(made.get(file.rel) ?? null, file);
}

/** Which repositories in the folder were made by programs of agents. */
export async function repositoriesOfAgents(folder: string, since: number): Promise<(rel: string) => boolean> {
  const made = new Set<string>();
  for (const { folder: place, repositories = [], beside } of await changesSince(since, () => true))
    for (const rel of beside ? [] : repositories) made.add(join(place, rel));
  return (rel) => made.has(join(folder, rel));
}

/** `folder` is a real path. If some program's changes weren't seen, nothing counts as the owner's. */
export async function ownersChanges(folder: string, since: number) {
  await catchUp();
  const isBelow = (path: string) => Boolean(pathBelow(folder, path));
  const steps = await changesSince(
    since,
    (step) => step.folder === folder || isBelow(step.folder) || Boolean(pathBelow(step.folder, folder)),
  );
  if (steps.some(({ unseen }) => unseen)) return async () => undefined;

  const states = new Map<string, { state: FileState; beside: boolean }[]>();
  for (const step of steps) {
    for (const { rel, now } of step.files) {
      const place = join(step.folder, rel);
      const seen = { state: now, beside: step.beside === true };
      states.set(place, [...(states.get(place) ?? []), seen]);
    }
  }
  const digests = new Map<string, string[]>();
  const isWrite = (row: ActivityRow) => Date.parse(row.at) >= since && isBelow(row.resolved_path ?? '');
  for (const { resolved_path: place = '', sha256_after = '' } of await newestRows(MOST_ROWS, isWrite)) {
    digests.set(place, [...(digests.get(place) ?? []), sha256_after]);
  }

  return async (place: string): Promise<'yes' | 'maybe' | undefined> => {
    const found = await lstat(place).catch(() => undefined); // its folder may no longer be readable
    if (found && !found.isFile()) return undefined; // the records don't say who made a link
    if (digests.get(place)?.includes(await sha256File(place))) return undefined;
    const seen = states.get(place) ?? [];
    const now = seen.length ? await stateNow(place) : null;
    const last = seen.findLast(({ state }) => isSameState(state, now));
    if (!last) return 'yes';
    return last.beside ? 'maybe' : undefined;
  };
}
