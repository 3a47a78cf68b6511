// Words with a key, `t('common.loading')`: a table for each language that is spoken, and the English one.
import { wordsIfWritten, type Words } from '../../words/lookup.ts';
import { webScreenWords } from '../../words/web-screen-words.ts';
import english from './locales/en.json';

/** By language. */
export type LocaleTables = Record<string, Words>;

export const localeTables: LocaleTables = { en: english };

export async function loadLocale(language: string): Promise<void> {
  localeTables[language] ??= await wordsIfWritten(() => webScreenWords.locale(language));
}

/** What a language lacks is said in English. A word that is there but empty is answered empty, an unknown key as it is. */
export const lookupCopy = (language: string, key: string): string =>
  localeTables[language]?.[key] ?? localeTables.en?.[key] ?? key;
