// A late module with words of its own: they arrive with its code, and follow the window's language from then on.
import { late, type Late } from '../shared/late.ts';
import type { WordTable } from './word-table.ts';

type Table = Pick<WordTable<string>, 'load'>;

const inUse = new Set<Table>();

/** `late`, for a module that exports its table as `words`. */
export function lateWithWords<Module extends { words: Table }>(load: () => Promise<Module>): Late<Module> {
  return late(async () => {
    const module = await load();
    inUse.add(module.words);
    await module.words.load();
    return module;
  });
}

/** Before the window changes to this language. */
export const loadLateWords = (language: string) =>
  Promise.all([...inUse].map((table) => table.load(language)));
