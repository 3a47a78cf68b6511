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
  const [now, before] = [await contentOf(present), saved ? await contentOf(saved) : Buffer.of()];
  const isNew = (name: string) => now.includes(onDisk(name)) && !before.includes(onDisk(name));
  return renamed.filter((file) => newNames(file).some(isNew));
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
