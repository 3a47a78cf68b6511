/**
 * Finds out whether a file calls another by the name that an agent has given it: pages name their pictures, and the
 * database of a document library its documents. They could no longer be opened from there if a restore took the name back
 * and left the page or database as it is.
 */
import { basename, dirname, extname, join, relative, sep } from 'node:path';
import { onDisk, percentEncoded } from '../foundation/exact-names.ts';
import { isDatabase, JOURNALS } from './databases.ts';
import { contentOf } from './packed-content.ts';

/** Shorter names without an ending, such as "oven", are also words. */
const SHORTEST = 8;
/** Characters that an address may have in a path, as `percentEncoded` writes them. */
const ALLOWED = /%(24|26|2B|2C|3A|3B|3D|40)/g;
/** By how many bytes names are looked up. */
const BEGINNING = 4;

export interface Renamed {
  /** The paths that the file had and has. */
  from: string;
  to: string;
}

/** A file that may call the renamed ones, and its saved copy; empty if it is new. */
interface Caller {
  present: string;
  saved: string;
  /** The folder from which the paths of the renamed files begin; empty if they are whole. */
  folder: string;
}

/** Those of the renamed files whose new names are in the `present` version of a file, but not in the `saved` one. */
export async function namedAnew<File extends Renamed>(
  renamed: File[],
  { present, saved, folder }: Caller,
): Promise<File[]> {
  const isLibrary = await isDatabase(present);
  const inBytes = (names: string[]) => names.map((name) => Buffer.from(onDisk(name)));
  const names = renamed.map((file) => {
    const place = join(folder, file.to);
    return {
      file,
      fresh: inBytes([...newNames(file), ...(isLibrary ? folderFrom(dirname(present), place) : [])]),
      old: inBytes(newNames({ from: file.to, to: file.from })),
      // the library notes a document's format apart, so it calls a converted one as before
      bare: inBytes(isLibrary && !file.from ? [basename(place, extname(place))] : []),
    };
  });
  const all = names.flatMap(({ fresh, old, bare }) => [...fresh, ...old, ...bare]);
  const now = namesIn(await withJournals(present), all);
  const before = now.size && saved ? namesIn(await withJournals(saved), all) : new Set();
  const isNew = (name: Buffer) => now.has(name) && !before.has(name);
  const isGone = (name: Buffer) => before.has(name) && !now.has(name);
  return names.flatMap(({ file, fresh, old, bare }) => {
    // "oven.jpg" was there before too if the picture was called "pictures/oven.jpg"
    const isCalledAnew = fresh.some(isNew) || (fresh.some((name) => now.has(name)) && old.some(isGone));
    return isCalledAnew || bare.some((name) => now.has(name)) ? file : [];
  });
}

/** How a library calls the folder of a document: by its path from the library's own. */
function folderFrom(library: string, place: string): string[] {
  const path = relative(library, dirname(place)).split(sep).join('/');
  return path.startsWith('..') || path.length < SHORTEST ? [] : [path];
}

/** Those of the names that are in the text. Goes through the text only once, as both may be thousands. */
function namesIn(text: Buffer, names: Buffer[]): Set<Buffer> {
  const byBeginning = new Map<number, Buffer[]>();
  for (const name of names.filter(({ length }) => length >= BEGINNING)) {
    const beginning = name.readInt32LE();
    if (byBeginning.has(beginning)) byBeginning.get(beginning)!.push(name);
    else byBeginning.set(beginning, [name]);
  }
  const isFirst = new Uint8Array(256);
  for (const [name] of byBeginning.values()) isFirst[name![0]!] = 1;
  const found = new Set<Buffer>();
  for (let at = 0; at <= text.length - BEGINNING; at++) {
    if (!isFirst[text[at]!]) continue;
    for (const name of byBeginning.get(text.readInt32LE(at)) ?? [])
      if (text.subarray(at, at + name.length).equals(name)) found.add(name);
  }
  return found;
}

/** How other files may name a renamed one: with its folder if only that is new, and without its ending. */
function newNames({ from, to }: Renamed): string[] {
  if (!to) return [];
  const [old, parts] = [from.split(sep), to.split(sep)];
  let count = 1;
  while (count < parts.length && parts.at(-count) === old.at(-count)) count++;
  const name = parts.slice(-count).join('/');
  const bare = count === 1 ? basename(to, extname(to)) : '';
  const whole = bare === name ? [] : [name, ...addressesOf(name)];
  const all = bare.length < SHORTEST ? whole : [...whole, bare];
  return [...new Set(all.flatMap((each) => [each, each.replaceAll('&', '&amp;')]))];
}

/** How pages and drawings write a path: some programs encode only what an address can't have at all. */
function addressesOf(path: string): string[] {
  const address = path.split('/').map(percentEncoded).join('/');
  return [address, address.replace(ALLOWED, decodeURIComponent)];
}

/** What a database's journals hold belongs to it. */
async function withJournals(path: string): Promise<Buffer> {
  return Buffer.concat(await Promise.all(['', ...JOURNALS].map((ending) => contentOf(path + ending))));
}
