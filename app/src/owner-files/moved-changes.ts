/**
 * Finds the two changes of which a move consists: an agent has moved a file, so it is gone from its old place and new at
 * another one. The agent may have changed it there, or have put it in the place of another file.
 */
import { basename } from 'node:path';
import { existsSync } from '../foundation/exact-names.ts';
import { withinReach } from '../foundation/file-pieces.ts';
import { versionOf } from './agents-changes.ts';
import { type ChangedFile, isState } from './changed-files.ts';
import { digestsOnce, sameContentAmong, sizeOf } from './moved-files.ts';
import { changedLines } from './only-copies.ts';

/**
 * Returns the change at the other place of a moved file; undefined if no agent has moved it. `files` are all changes of
 * the conversation. Of several files with the same content, each belongs to one other.
 */
export async function otherPlaceOf(
  file: ChangedFile,
  files: ChangedFile[],
): Promise<ChangedFile | undefined> {
  const gone = files.filter((each) => isGone(each) && !each.created && existsSync(contentOf(each)));
  const present = files.filter((each) => !isGone(each) && existsSync(each.place));
  const [own, others] = isGone(file) ? [gone, present] : [present, gone];
  /** The two places in their order. */
  const inOrder = (other: ChangedFile) =>
    isGone(file) ? { from: file, to: other } : { from: other, to: file };
  const versionsOf = versionsAmong(files);
  const isMoved = (other: ChangedFile) => {
    const { from, to } = inOrder(other);
    return versionsOf(to).has(lastVersion(from));
  };
  const digestOf = digestsOnce();
  const [ownLike, othersLike] = [await likeAmong(own, digestOf), await likeAmong(others, digestOf)];
  const same = pairOf(file, await ownLike(file), await othersLike(file));
  // an agent may have made a copy long before it deleted the file: then the copy stays when the file comes back
  if (same) return !isGone(file) || same.at === file.at || isMoved(same) ? same : undefined;

  async function onlyOne(some: ChangedFile[]): Promise<ChangedFile | undefined> {
    const named = some.filter((other) => hasSameName(file, other));
    const left: ChangedFile[] = [];
    for (const other of named.length ? named : some) if (!(await ownLike(other)).length) left.push(other);
    return left.length === 1 ? left[0] : undefined;
  }
  const ofOneCommand = others.map(inOrder).filter(({ from, to }) => from.at === to.at && to.created);
  return (
    (await onlyOne(others.filter(isMoved))) ??
    (await onlyOne((await alikeAmong(ofOneCommand)).map(({ from, to }) => (isGone(file) ? to : from))))
  );
}

const isGone = ({ left }: ChangedFile) => left === null;

/** The path of what the file has now or, if it is gone, of what it had last. */
const contentOf = ({ left, place, before, owners }: ChangedFile) =>
  left === null ? owners || before : place;

async function likeAmong(files: ChangedFile[], digestOf: ReturnType<typeof digestsOnce>) {
  const byPath = new Map(files.map((file) => [contentOf(file), file]));
  const find = await sameContentAmong([...byPath.keys()], digestOf);
  return async (file: ChangedFile) => (await find(contentOf(file))).map((path) => byPath.get(path)!);
}

const hasSameName = (a: ChangedFile, b: ChangedFile) => basename(a.place) === basename(b.place);

/** Pairs files of equal content, first those of the same name. Returns the one that belongs to `file`. */
function pairOf(file: ChangedFile, own: ChangedFile[], others: ChangedFile[]): ChangedFile | undefined {
  const pairs = new Map<string, ChangedFile>();
  const left = [...others];
  for (const isWanted of [hasSameName, () => true])
    for (const one of own) {
      const index = pairs.has(one.id) ? -1 : left.findIndex((other) => isWanted(one, other));
      if (index >= 0) pairs.set(one.id, left.splice(index, 1)[0]!);
    }
  return pairs.get(file.id);
}

/** The version that a deleted file had last. */
const lastVersion = ({ was }: ChangedFile) => (isState(was) && was ? versionOf(was) : '');

/**
 * Returns a function that gives all versions of a file that agents have left, also at places from which they have moved
 * it on.
 */
function versionsAmong(files: ChangedFile[]): (file: ChangedFile) => Set<string> {
  const own = ({ versions }: ChangedFile) =>
    versions.flatMap((version) => (isState(version) && version ? versionOf(version) : []));
  const passed = new Map(
    files.flatMap((each) => (isGone(each) && each.created ? [[lastVersion(each), each]] : [])),
  );
  return (file) => {
    const known = new Set(own(file));
    // `known` grows during the loop
    for (const version of known) {
      const earlier = passed.get(version);
      for (const each of earlier ? own(earlier) : []) known.add(each);
    }
    return known;
  };
}

/** Those moves in which most of the file has stayed the same. */
async function alikeAmong<Move extends { from: ChangedFile; to: ChangedFile }>(
  moves: Move[],
): Promise<Move[]> {
  const versions: (Move & { present: string; saved: string })[] = [];
  for (const move of moves) {
    const [present, saved] = [contentOf(move.to), contentOf(move.from)];
    const [size, before] = [await sizeOf(present), await sizeOf(saved)];
    if (Math.max(size, before) < 2 * Math.min(size, before)) versions.push({ ...move, present, saved });
  }
  const alike: Move[] = [];
  for (const move of (await withinReach(versions)).near) {
    const all = await changedLines({ present: '', saved: move.saved });
    const { gone, come } = await changedLines(move);
    if (Math.max(gone.length, come.length) * 2 < all.gone.length) alike.push(move);
  }
  return alike;
}
