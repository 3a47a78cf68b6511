/**
 * Finds the settings, programs and links that lead to a database outside the folder with which somebody has gone on
 * there. An agent may have moved a shop's orders to another folder, for example, and have entered the new place. If the
 * settings went back, the shop would go on with the saved database, which lacks the latest orders.
 */
import { basename, dirname, join } from 'node:path';
import { nameOf, readlink } from '../foundation/exact-names.ts';
import { withinReach, type TwoVersions } from '../foundation/file-pieces.ts';
import { quotedTexts } from '../foundation/quoted-texts.ts';
import { pathBelow } from '../foundation/real-path.ts';
import { fewAtOnce } from '../shared/few-at-once.ts';
import { differsInBytes, isDatabase } from './databases.ts';
import { anyOf } from './moved-files.ts';
import { changedLines } from './only-copies.ts';
import { kindOf } from './packed-content.ts';
import { savedCopy, type Checkpoint } from './point-store.ts';
import { MOST_AT_ONCE } from './saved-file-state.ts';
import { withHome } from './settings-paths.ts';
import { stateNow } from './step-changes.ts';

/** A restore or undo would take back the files `taken`. Returns those that lead to such a database. */
export async function leadingElsewhere<File extends TwoVersions>(
  taken: File[],
  folder: string,
  { id, at_ms, manifest = [] }: Pick<Checkpoint, 'id' | 'at_ms' | 'manifest'>,
): Promise<File[]> {
  const databases: string[] = [];
  await fewAtOnce(MOST_AT_ONCE, taken.length ? manifest : [], async (rel) => {
    if (await isDatabase(savedCopy(id, rel))) databases.push(savedCopy(id, rel));
  });
  if (!databases.length) return [];
  const names = new Set(databases.map((copy) => basename(copy)));
  const isSaved = (place: string) => anyOf(databases, async (copy) => !(await differsInBytes(copy, place)));
  async function hasGoneOn(place: string): Promise<boolean> {
    const now = pathBelow(folder, place) ? null : await stateNow(place);
    return now !== null && now.mtimeMs > at_ms && (await isDatabase(place)) && !(await isSaved(place));
  }
  /** Maps paths to whether such a database is there, or in a folder there. Thousands of files may name one path. */
  const known = new Map<string, Promise<boolean>>();
  function leadsThere(path: string): Promise<boolean> {
    const isThere = known.get(path) ?? anyOf(['', ...names], (name) => hasGoneOn(join(path, name)));
    known.set(path, isThere);
    return isThere;
  }
  const found: File[] = [];
  for (const file of (await withinReach(taken)).near) {
    const paths = (await pathsIn(file)).filter((path) => path.includes('/') || names.has(path));
    // a program may begin the path in the folder around its own
    const from = ['/', dirname(file.present), folder, dirname(folder)];
    const places = paths.flatMap((path) => from.map((place) => join(place, path)));
    if (await anyOf(places, leadsThere)) found.push(file);
  }
  return found;
}

/** The paths that a file names, but its saved version doesn't. Of a link, the target. */
async function pathsIn(file: TwoVersions): Promise<string[]> {
  const target = await readlink(file.present).catch(() => ''); // most are no links
  if (target) return [target];
  if ((await kindOf(file.present)) !== 'text') return [];
  const { come, gone } = await changedLines(file);
  const before = pathsAmong(gone);
  return [...pathsAmong(come)].filter((path) => !before.has(path));
}

/** All texts that may be paths in these lines, which have a character for each byte. */
function pathsAmong(lines: string[]): Set<string> {
  const texts = lines.map((line) => nameOf(Buffer.from(line, 'latin1')));
  const paths = texts.flatMap(quotedTexts).flatMap((value) => [value.trim(), ...value.split(/\s+/)]);
  return new Set(paths.map(withHome));
}
