/**
 * What the owner hadn't committed when an agent threw it away and fetched a colleague's newer version of the same file,
 * as `git reset --hard; git pull` does. A restore keeps the colleague's commits, and brings back the owner's lines in
 * that version.
 */
import { randomUUID } from 'node:crypto';
import { tmpdir } from 'node:os';
import { dirname, join, sep } from 'node:path';
import { atomicCopy } from '../foundation/atomic-write.ts';
import { copyFile } from '../foundation/copy-file.ts';
import { chmod, isTextName, lookAt, mkdir, rm, stat, writeFile } from '../foundation/exact-names.ts';
import type { TwoVersions } from '../foundation/file-pieces.ts';
import { pathBelow } from '../foundation/real-path.ts';
import { fetchedCommits, type Fetched } from './fetched-commits.ts';
import { committedFile, gitIn } from './git.ts';
import { joinedCopy, type Saved } from './point-store.ts';
import { compareBytes } from './saved-file-state.ts';

interface Uncommitted<File> {
  /** Maps files to copies that have the owner's changes as well as those of the fetched commits. */
  joined: Map<File, string>;
  /** Files in which both have changed the same lines, and others that can't be joined, such as pictures. */
  apart: File[];
}

/** A restore would take back the changes `taken`. Finds those that came over the owner's uncommitted work. */
export async function uncommittedWork<File extends TwoVersions>(
  taken: File[],
  { point, folder }: Saved,
): Promise<Uncommitted<File>> {
  const found: Uncommitted<File> = { joined: new Map(), apart: [] };
  async function joinAll(fetched: Fetched) {
    const files = taken.filter(({ present }) => fetched.changed.has(present));
    for (const file of await uncommittedAmong(files, fetched)) {
      const copy = await joinedWith(fetched, file, joinedCopy(point.id, pathBelow(folder, file.present)));
      if (copy) found.joined.set(file, copy);
      else if (copy === undefined) found.apart.push(file);
    }
  }
  for (const fetched of await fetchedCommits(taken, { point, folder }))
    await joinAll(fetched).catch(({ message }: Error) =>
      console.error(`uncommitted work was not found: ${message}`),
    );
  return found;
}

const nameIn = ({ tree }: Fetched, { present }: TwoVersions) => pathBelow(tree, present).replaceAll(sep, '/');

/** The values of git's attribute `filter` for files that git doesn't store through a program such as Git LFS. */
const UNFILTERED = new Set(['unspecified', 'unset']);

/** The files whose saved version isn't the one that was checked out. */
async function uncommittedAmong<File extends TwoVersions>(files: File[], fetched: Fetched): Promise<File[]> {
  const { tree, data, had } = fetched;
  const known = files.filter(
    ({ saved, present }) =>
      isTextName(saved + present) && !/\n/.test(saved + present) && saved && lookAt(saved)?.isFile(),
  );
  if (!known.length) return [];
  const names = known.map((file) => nameIn(fetched, file));
  const ask = async (args: string[], asked: string[], end = '\n') =>
    (await gitIn(data, args, asked.join(end))).split(end);
  const attributes = await ask([`--work-tree=${tree}`, 'check-attr', '--stdin', '-z', 'filter'], names, '\0');
  const committed = names.map((name) => `${had}:${name}`);
  const before = await ask(['cat-file', '--batch-check=%(objectname)'], committed);
  const copies = known.map(({ saved }) => saved);
  const own = await ask(['hash-object', '--no-filters', '--stdin-paths'], copies);
  return known.filter((_, at) => UNFILTERED.has(attributes[3 * at + 2]!) && before[at] !== own[at]);
}

/**
 * Joins a file's saved version with what the fetched commits have changed in it. Returns the path of the result, which is
 * `place` for a new file; undefined if they can't be joined, and '' if the present file has all of it.
 */
async function joinedWith(fetched: Fetched, file: TwoVersions, place: string): Promise<string | undefined> {
  const { data, had, tip, changedHere } = fetched;
  const { present, saved } = file;
  const aside = join(tmpdir(), `zevovozo-${randomUUID()}`);
  await mkdir(aside, { mode: 0o700 });
  const versionIn = async (commit: string, folder: string) => {
    await mkdir(join(aside, folder));
    return committedFile(data, { commit, name: nameIn(fetched, file) }, join(aside, folder));
  };
  try {
    const before = await versionIn(had, 'before');
    if (before && (await compareBytes(before, saved)) === 'same') return ''; // git only stores other line ends
    const theirs = await versionIn(tip, 'theirs');
    if (!theirs) return saved;
    const [nothing, joined] = [join(aside, 'nothing'), join(aside, 'joined')];
    await writeFile(nothing, '');
    await copyFile(saved, joined);
    const { mode } = await stat(joined);
    await chmod(joined, 0o600);
    // what has been committed here may be an agent's, so the result can't take the file's place
    const isMixed = changedHere.has(present);
    const versions = [joined, before ?? nothing, isMixed ? present : theirs];
    const isJoined = await gitIn(data, ['merge-file', '-q', ...versions]).then(
      () => true,
      () => false,
    );
    if (isJoined && (await compareBytes(joined, present)) === 'same') return '';
    if (!isJoined || isMixed) return undefined;
    await chmod(joined, mode & 0o7777);
    await mkdir(dirname(place), { recursive: true });
    await atomicCopy(joined, place);
    return place;
  } finally {
    await rm(aside, { recursive: true, force: true });
  }
}
