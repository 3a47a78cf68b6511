// Words with a key, such as `t('common.loading')`: one table for each language that was loaded, and the English one.
import { wordsIfWritten, type Words } from '../../words/lookup.ts';
import { webScreenWords } from '../../words/web-screen-words.ts';
import english from './locales/en.json';

export type LocaleTables = Record<string, Words>;

export const localeTables: LocaleTables = { en: english };

export async function loadLocale(language: string): Promise<void> {
  localeTables[language] ??= await wordsIfWritten(() => webScreenWords.locale(language));
}

/** The text of a key, in English if the language lacks it. An unknown key is returned itself. */
export const lookupCopy = (language: string, key: string): string =>
  localeTables[language]?.[key] ?? localeTables.en?.[key] ?? key;
