/**
 * Finds the two changes of which a move consists: an agent has moved a file, so it is gone from its old place and new at
 * another one. The agent may have changed it there, or have put it in the place of another file.
 */
import { basename, extname, sep } from 'node:path';
import { existsSync } from '../foundation/exact-names.ts';
import { versionOf } from './agents-changes.ts';
import { type ChangedFile, isAsLeft, isSameWas, isState } from './changed-files.ts';
import { digestsOnce, sameContentAmong } from './same-content.ts';
import { stateNow } from './step-changes.ts';

/**
 * Returns the change at the other place of a moved file; undefined if no agent has moved it. `files` are all changes of
 * the conversation. Of several files with the same content, each belongs to one other. If the file is gone, the other
 * one goes with an undo, so it has to be the very same file; for a new file, the likeliest old place is found.
 */
export async function otherPlaceOf(
  file: ChangedFile,
  files: ChangedFile[],
): Promise<ChangedFile | undefined> {
  const certain = movesAmong(files);
  if (certain.has(file.id) || isGone(file)) return certain.get(file.id);
  const isLeft = ({ id }: ChangedFile) => !certain.has(id);
  const gone = files.filter(
    (each) => isLeft(each) && isGone(each) && !each.created && existsSync(contentOf(each)),
  );
  const present = files.filter((each) => isLeft(each) && !isGone(each) && existsSync(each.place));
  const digestOf = digestsOnce();
  const [presentLike, goneLike] = [await likeAmong(present, digestOf), await likeAmong(gone, digestOf)];
  const same = pairOf(file, await presentLike(file), await goneLike(file));
  if (same) return same;

  async function onlyOne(some: ChangedFile[]): Promise<ChangedFile | undefined> {
    const named = some.filter((other) => hasSameName(file, other));
    const left: ChangedFile[] = [];
    for (const other of named.length ? named : some) if (!(await presentLike(other)).length) left.push(other);
    return left.length === 1 ? left[0] : undefined;
  }
  /** Whether the two only have the same size and time, as scans from one archive do: their contents differ. */
  async function isAlikeOnly(from: ChangedFile): Promise<boolean> {
    const copied = await stateNow(contentOf(from)); // the copy may be of an earlier version, the owner's
    const isLast = copied !== null && versionOf(copied) === lastVersion(from);
    return isLast && versionAsLeft(file) === lastVersion(from) && (await isAsLeft(file));
  }
  const versions = versionsAmong(files)(file);
  const candidates: ChangedFile[] = [];
  for (const from of gone)
    if (versions.has(lastVersion(from)) && !(await isAlikeOnly(from))) candidates.push(from);
  const moved = await onlyOne(candidates);
  if (moved || !isOfCommand(file, file.at)) return moved;
  const named = await nearestByName(file, gone, presentLike);
  const counterpart = named && (await nearestByName(named, present, goneLike));
  return counterpart?.id === file.id ? named : undefined;
}

/**
 * Maps the id of the change at each of the two places of a file that was certainly moved to the other change. An agent may
 * have changed the file since, but not put another one in its place.
 */
function movesAmong(files: ChangedFile[]): Map<string, ChangedFile> {
  /** Maps the id of each file itself (`idOfFile`) to the change at its present place. */
  const present = new Map<string, ChangedFile>();
  const there = files.filter((each) => !isGone(each) && !each.isBeneath && existsSync(each.place));
  for (const to of there) {
    // it has another id by now if a program has written it anew, as `sed -i` does, or if the owner took an undo back
    const isItself = to.created && !to.versions.includes(null);
    for (const version of to.versions)
      if (isItself || isSameWas(version, to.left)) present.set(idIn(version), to);
  }
  for (const to of there) present.set(idIn(to.left), to);
  const moves = new Map<string, ChangedFile>();
  for (const from of files.toSorted((a, b) => a.at - b.at)) {
    const to = isGone(from) && idIn(from.was) ? present.get(idIn(from.was)) : undefined;
    if (!to || from.created || !existsSync(contentOf(from))) continue;
    moves.delete(moves.get(to.id)?.id ?? ''); // it was moved away from there before this one came
    moves.set(from.id, to).set(to.id, from);
  }
  return moves;
}

const idIn = (version: ChangedFile['left']) => (isState(version) && version?.id) || '';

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

const versionAsLeft = ({ left }: ChangedFile) => (isState(left) && left ? versionOf(left) : undefined);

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

/** Whether the command that ended at this time has deleted the file or made it. */
const isOfCommand = (file: ChangedFile, at: number) => file.at === at && (isGone(file) || file.created);

/**
 * Of the files that the same command has deleted or made, returns the one whose name is most like that of `file`;
 * undefined if there are several. Leaves out files that have their own content at another place, which `findLike` finds.
 */
async function nearestByName(
  file: ChangedFile,
  among: ChangedFile[],
  findLike: (other: ChangedFile) => Promise<ChangedFile[]>,
): Promise<ChangedFile | undefined> {
  let nearest: ChangedFile[] = [];
  let most = 0;
  for (const other of among) {
    const likeness = isOfCommand(other, file.at) ? likenessOf(file.place, other.place) : 0;
    if (!likeness || likeness < most || (await findLike(other)).length) continue;
    nearest = likeness > most ? [other] : [...nearest, other];
    most = likeness;
  }
  return nearest.length === 1 ? nearest[0] : undefined;
}

/**
 * How many names at the end of two paths are the same, since whole folders may have been moved; a half if one file only
 * has further words in its name, such as a date.
 */
function likenessOf(a: string, b: string): number {
  const [names, others] = [a, b].map((path) => path.split(sep).reverse()) as [string[], string[]];
  const same = names.findIndex((name, index) => name !== others[index]);
  if (same) return same < 0 ? names.length : same;
  if (extname(a).toLowerCase() !== extname(b).toLowerCase()) return 0;
  const [words, otherWords] = [wordsOf(a), wordsOf(b)];
  return words.trim() && otherWords.trim() && (words.includes(otherWords) || otherWords.includes(words))
    ? 0.5
    : 0;
}

/** The words and numbers in a file's name, each between spaces. */
const wordsOf = (path: string) =>
  ` ${basename(path, extname(path)).toLowerCase()} `.replace(/[^\p{L}\p{M}\p{N}]+/gu, ' ');
