/** Finds the folders that an agent names to a tool or another AI program, so that they get a restore point first. */
import { existsSync } from 'node:fs';
import { dirname } from 'node:path';
import { isFolder } from '../foundation/file-errors.ts';
import { absolutePath } from './kind-row.ts';

const LONGEST_PATH = 4096;
/** A path in a text may have blanks. It is tried with up to this many words. */
const MOST_WORDS = 12;
/** Finds each path in a text, together with what follows it in its line. */
const PATHS = /(?<![^\s"'`(<=:])(?=((~|[a-z]:)?[\\/][^\r\n"'`<>|]+))/gi;

/**
 * The folders of the files whose paths are in `given` or in any list or object inside it. `given` is a tool's
 * arguments, or the server's command line, which may name a database. If a file's folder doesn't exist yet, the nearest
 * folder above it counts.
 */
export function foldersNamedIn(given: unknown): string[] {
  if (typeof given !== 'string') return Object.values(Object(given)).flatMap(foldersNamedIn);
  if (given.length > LONGEST_PATH || !/^(~?[\\/]|[a-z]:[\\/])/i.test(given)) return [];
  let folder = absolutePath(given) ?? '';
  while (folder !== dirname(folder) && !isFolder(folder)) folder = dirname(folder);
  return folder === dirname(folder) ? [] : [folder];
}

/** The same for the paths within a text, such as another AI program's task. */
export function foldersInText(text: string): string[] {
  const found = [...text.matchAll(PATHS)].flatMap(([, line = '']) => {
    const words = line.split(' ').slice(0, MOST_WORDS);
    const paths = words.map((_, at) =>
      words
        .slice(0, words.length - at)
        .join(' ')
        .replace(/[.,;:!?)]+$/, ''),
    );
    return foldersNamedIn(paths.find((path) => existsSync(absolutePath(path) ?? '')) ?? words[0]);
  });
  return [...new Set(found)];
}
