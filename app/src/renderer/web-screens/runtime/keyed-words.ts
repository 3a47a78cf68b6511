// Words with a key, `t('common.loading')`: a table for each language, to which families of keys are added in a fixed order.
import type { Words } from '../../words/lookup.ts';
import english from './locales/en.json';

/** By language. Only English and the screen's own are there. */
export type LocaleTables = Record<string, Words>;

/** Adds or overwrites the keys of one family in the tables that are there. */
export type TranslationPatcher = (tables: LocaleTables) => void;

/** A later one wins. Those before the snapshot also teach the app how English sentences read in other languages. */
const beforeSnapshot: TranslationPatcher[] = [];
const afterSnapshot: TranslationPatcher[] = [];

const tables: LocaleTables = { en: { ...english } };
let snapshot: LocaleTables = structuredClone(tables);

const readers: Record<string, () => Promise<{ default: Words }>> = {
  he: () => import('./locales/he.json'),
};

/** A language without a table speaks English. */
export async function loadLocale(language: string): Promise<void> {
  const read = readers[language];
  if (!read || tables[language]) return;
  const [own, base] = [(await read()).default, { ...english }];
  const changed: LocaleTables = { en: base, [language]: { ...own } };
  for (const patch of beforeSnapshot) patch(changed);
  snapshot = { ...snapshot, ...structuredClone(changed) };
  for (const patch of afterSnapshot) patch(changed);
  Object.assign(tables, changed);
}

/** The tables as they are before the later families come. */
export const localeSnapshot = () => snapshot;

/** A word that is there but empty is answered empty; a key that no table has, as it is. */
export const lookupCopy = (language: string, key: string): string =>
  tables[language]?.[key] ?? tables.en?.[key] ?? key;
