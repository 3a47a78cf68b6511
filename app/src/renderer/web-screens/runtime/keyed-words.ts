// Words with a key, `t('common.loading')`: a table for each language that is spoken, and the English one.
import { wordsIfWritten, type Words } from '../../words/lookup.ts';
import { webScreenWords } from '../../words/web-screen-words.ts';
import { withFamilies } from './families.ts';
import everywhere from './families/everywhere/en.json';
import hebrewOnly from './families/hebrew-only/en.json';
import studioTabs from './families/studio-tabs/en.json';
import english from './locales/en.json';

/** By language. */
export type LocaleTables = Record<string, Words>;

const englishFamilies: Words = { ...everywhere, ...studioTabs, ...hebrewOnly };
const tables: LocaleTables = {};
const snapshots: LocaleTables = {};

function speak(language: string, base: Words, families: Words) {
  const { table, snapshot } = withFamilies(base, families, englishFamilies);
  tables[language] = table;
  snapshots[language] = snapshot;
}
speak('en', english, englishFamilies);

/** A language without a table speaks English. */
export async function loadLocale(language: string): Promise<void> {
  if (tables[language]) return;
  const [base = {}, ...families] = await Promise.all([
    wordsIfWritten(() => webScreenWords.locale(language)),
    wordsIfWritten(() => webScreenWords.everywhere(language)),
    wordsIfWritten(() => webScreenWords.studioTabs(language)),
    wordsIfWritten(() => webScreenWords.hebrewOnly(language)),
  ]);
  speak(language, base, Object.assign({}, ...families));
}

/** The tables as they are before the later families come. */
export const localeSnapshot = () => snapshots;

/** A word that is there but empty is answered empty; a key that no table has, as it is. */
export const lookupCopy = (language: string, key: string): string =>
  tables[language]?.[key] ?? tables.en?.[key] ?? key;
