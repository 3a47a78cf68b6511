// Some modules are loaded only when needed. Their texts are loaded with them, and again when the language changes.
import { late, type Late } from '../shared/late.ts';
import type { WordTable } from './word-table.ts';

type Table = Pick<WordTable<string>, 'load'>;

const inUse = new Set<Table>();

/** Loads a module only when it is needed, and with it the module's own texts, which it exports as `words`. */
export function lateWithWords<Module extends { words: Table }>(load: () => Promise<Module>): Late<Module> {
  return late(async () => {
    const module = await load();
    inUse.add(module.words);
    await module.words.load();
    return module;
  });
}

/** Loads the word tables of all loaded modules in a language. Call it before the app changes to this language. */
export const loadLateWords = (language: string) =>
  Promise.all([...inUse].map((table) => table.load(language)));
