/** Finds what an agent's program has changed in the settings, hooks and keys of git repositories. */
import { dirname, join } from 'node:path';
import { readFile } from '../foundation/exact-names.ts';
import { pathBelow } from '../foundation/real-path.ts';
import { commitsAround } from '../permissions/repositories-around.ts';
import type { StepChanges } from './step-changes.ts';

/** A repository's files that aren't a part of the history or of what is checked out, such as hooks. */
const SETTING =
  /^(?!(objects|refs|logs|reftable|worktrees|modules)[/\\]|(packed-refs|shallow|COMMIT_EDITMSG)$)./;
/** Of new files, only these are listed, since git and other programs keep notes of their own there. */
const HOOK = /^hooks[/\\](?!.*\.sample$)/;
/** The sections in which git itself notes branches that belong together, and submodules that it has fetched. */
const BY_GIT = /^\[(branch|submodule) /;

export interface ChangedSetting {
  place: string;
  /** What `markAt` gave for the file after the change and before it; empty if there was no file. */
  mark: string;
  was: string;
  /** The path of a copy from before the change; empty if the file is new. */
  before: string;
}

export async function changedSettings({
  folder,
  marks = [],
}: Pick<StepChanges, 'folder' | 'marks'>): Promise<ChangedSetting[]> {
  const changed: ChangedSetting[] = [];
  for (const [rel, mark, was, before = ''] of marks) {
    const place = join(folder, rel);
    const file = was === undefined ? '' : nameInRepository(place);
    if (was === undefined || !SETTING.test(file)) continue;
    if (before ? await saysTheSame(before, place) : was || !HOOK.test(file)) continue;
    changed.push({ place, mark, was, before });
  }
  return changed;
}

/** The path of a file in the repository's own folder, which usually is called `.git`; empty for all other files. */
const nameInRepository = (place: string) =>
  pathBelow(commitsAround(dirname(place)), place) || (/[/\\]\.git[/\\](.+)/.exec(place)?.[1] ?? '');

/** Whether a file has all lines of its earlier version, and no further ones but those that git writes by itself. */
async function saysTheSame(before: string, place: string): Promise<boolean> {
  const [had, has] = await Promise.all([before, place].map(linesOf));
  if (!had || !has) return !had;
  const [old, present] = [new Set(had), new Set(has)];
  return had.every((line) => present.has(line)) && has.every((line) => old.has(line) || BY_GIT.test(line));
}

/** The lines of a text, each with the heading of its section; undefined if the file can't be read. */
async function linesOf(path: string): Promise<string[] | undefined> {
  const bytes = await readFile(path).catch(() => undefined);
  let section = '';
  return bytes
    ?.toString('latin1')
    .split('\n')
    .filter(Boolean)
    .map((line) => {
      if (line.startsWith('[')) section = line;
      return `${section}${line}`;
    });
}
