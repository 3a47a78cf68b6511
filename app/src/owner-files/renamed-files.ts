/**
 * Finds out whether a file calls another by the name that an agent has given it: pages name their pictures, and the
 * database of a document library its documents. They could no longer be opened from there if a restore took the name back
 * and left the page or database as it is.
 */
import { basename, extname, sep } from 'node:path';
import { onDisk, percentEncoded, readFile, stat } from '../foundation/exact-names.ts';
import { JOURNALS } from './databases.ts';

const MOST_READ = 64 * 1024 ** 2;
/** Shorter names without an ending, such as "oven", are also words. */
const SHORTEST = 8;
/** By how many bytes names are looked up. */
const BEGINNING = 4;

export interface Renamed {
  /** The paths that the file had and has. */
  from: string;
  to: string;
}

/** Those of the renamed files whose new names are in the `present` version of a file, but not in the `saved` one. */
export async function namedAnew<File extends Renamed>(
  renamed: File[],
  { present, saved }: { present: string; saved: string },
): Promise<File[]> {
  const names = new Map(
    renamed.map((file) => [file, newNames(file).map((name) => Buffer.from(onDisk(name)))]),
  );
  const all = [...names.values()].flat();
  const now = namesIn(await contentOf(present), all);
  const before = now.size && saved ? namesIn(await contentOf(saved), all) : new Set();
  return renamed.filter((file) => names.get(file)!.some((name) => now.has(name) && !before.has(name)));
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
  const [old, parts] = [from.split(sep), to.split(sep)];
  let count = 1;
  while (count < parts.length && parts.at(-count) === old.at(-count)) count++;
  const name = parts.slice(-count).join('/');
  const bare = count === 1 ? basename(to, extname(to)) : '';
  const whole = bare === name ? [] : [name, name.split('/').map(percentEncoded).join('/')];
  return bare.length < SHORTEST ? whole : [...whole, bare];
}

/** The content of a file with its journals; empty if it is too large or can't be read. */
async function contentOf(path: string): Promise<Buffer> {
  const parts = ['', ...JOURNALS].map(async (ending) => {
    const { size } = await stat(path + ending);
    return size > MOST_READ ? Buffer.of() : readFile(path + ending);
  });
  return Buffer.concat(await Promise.all(parts.map((part) => part.catch(() => Buffer.of()))));
}
