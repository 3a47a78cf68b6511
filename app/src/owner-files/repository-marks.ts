/** Tells what a repository's files are for, and describes what is checked out in it. */
import { join } from 'node:path';
import { entriesOf, lstat, readFile } from '../foundation/exact-names.ts';
import { sha256, sha256File } from '../foundation/file-digest.ts';
import { isThere } from '../foundation/file-errors.ts';
import { mapFewAtOnce } from '../shared/few-at-once.ts';
import { headOf } from './git-history.ts';
import { gitIn } from './git.ts';

/** Files that git makes again or that nobody misses. */
export const PASSING =
  /^((ORIG|FETCH)_HEAD|gc\.(log|pid)|info\/refs|objects\/(info\/(packs|commit-graph.*)|pack\/(multi-pack-index.*|.*\.(bitmap|rev|mtimes|keep|promisor)|tmp_.*)))$|\.lock$/;

/** The state of a merge, rebase or commit in preparation. It only fits the commit on which it began. */
export const UNDER_WAY =
  /^(index|sharedindex\..*|MERGE_\w+|AUTO_MERGE|SQUASH_MSG|(CHERRY_PICK|REVERT|REBASE)_HEAD|BISECT_\w+|(rebase-merge|rebase-apply|sequencer)(\/.*)?)$/;

export const INDEX = /^(shared)?index\b/;

/** Mercurial's files with what the owner has set. A missing one counts as empty. */
const MERCURIAL_SETTINGS = ['bookmarks', 'branch', 'hgrc', 'localtags'];

/** In Mercurial's file `dirstate`, how many bytes the parents' names take, and each file's facts before its name. */
const TWO_PARENTS = 40;

const FACTS = 17;

/** A digest of what is checked out, staged or being merged. `git status` and background fetches don't change it. */
export async function checkoutMark(repository: string): Promise<string> {
  const staged = ['ls-files', '--stage', '-v', '-z'];
  const head = await headOf(repository).catch(() => undefined);
  const entries = await entriesOf(repository).catch(() => []);
  const begun = entries.filter(({ name }) => UNDER_WAY.test(name) && !INDEX.test(name));
  const files = await mapFewAtOnce(4, begun, async ({ name, isFolder }) =>
    isFolder ? filesBelow(repository, name) : [name],
  );
  const digests = await Promise.all(
    files
      .flat()
      .sort()
      .map((file) => sha256File(join(repository, file))),
  );
  return sha256(JSON.stringify([head, await gitIn(repository, staged).catch(() => ''), files, digests]));
}

/**
 * Like `checkoutMark`, for a repository of Mercurial or Subversion. Leaves out the files' sizes and times, which
 * `hg status` notes anew.
 */
export async function otherCheckoutMark(repository: string): Promise<string> {
  const database = join(repository, 'wc.db');
  if (await isThere(database)) return sha256File(database);
  const digests = await Promise.all(MERCURIAL_SETTINGS.map((file) => sha256File(join(repository, file))));
  const tracked = trackedIn(await readFile(join(repository, 'dirstate')).catch(() => Buffer.alloc(0)));
  return sha256(JSON.stringify([tracked, digests]));
}

/** The commits on which the working files are based, and the state and name of each tracked file. */
function trackedIn(dirstate: Buffer): string[] {
  const parents = dirstate.toString('latin1', 0, TWO_PARENTS);
  // in the newer format, this file is only a header, and the list of tracked files is in another file
  if (parents.startsWith('dirstate-v2')) return [dirstate.toString('latin1', 0, 2 * TWO_PARENTS)];
  const files: string[] = [];
  for (let at = TWO_PARENTS; at + FACTS <= dirstate.length;) {
    const name = at + FACTS;
    const end = name + dirstate.readUInt32BE(name - 4);
    files.push(dirstate.toString('latin1', at, at + 1) + dirstate.toString('latin1', name, end));
    at = end;
  }
  return [parents, ...files.sort()];
}

/** Whether a change to this file of a repository counts as a change to the checkout. */
export const isOfCheckout = (file: string) =>
  UNDER_WAY.test(file) || /^(HEAD|logs\/HEAD|reftable\/tables\.list)$/.test(file);

export const isPassing = (file: string) => PASSING.test(file);

/** When a branch, tag or stash was last made or moved, in milliseconds since 1970. */
export async function lastMoveOfRefs(repository: string): Promise<number> {
  const places = ['refs', 'logs', 'reftable', 'worktrees'];
  const files = (await mapFewAtOnce(4, places, (place) => filesBelow(repository, place))).flat();
  const times = await mapFewAtOnce(4, ['packed-refs', ...files], (file) =>
    lstat(join(repository, file)).then(
      ({ mtimeMs }) => mtimeMs,
      () => 0,
    ),
  );
  return times.reduce((last, time) => Math.max(last, time), 0);
}

export async function filesBelow(folder: string, rel: string): Promise<string[]> {
  const entries = await entriesOf(join(folder, rel)).catch(() => []);
  const found = await mapFewAtOnce(4, entries, async ({ name, isFolder }) =>
    isFolder ? filesBelow(folder, `${rel}/${name}`) : [`${rel}/${name}`],
  );
  return found.flat();
}
