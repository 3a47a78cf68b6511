// The texts of the interface. English is always loaded, other languages when they are needed.
import { appLanguage, languageOf, writingDirection } from '../../shared/languages.ts';
import { withKeysHere } from '../shared/keys.ts';
import { asFilled } from './isolate.ts';
import english from './window/en.json';

export type WordKey = keyof typeof english;
export type Words = Record<string, string>;

/** Texts written by hand, by language. English and Hebrew are complete. */
export const MASTERS: Record<string, Words> & { en: Words } = { en: english };
/** Texts translated from those in `MASTERS`, by language. */
export const GENERATED: Record<string, Words> = {};

let current = 'en';

/** The text in the app's language, else in English. An empty text counts as missing. */
export function t(key: WordKey): string {
  return withKeysHere(MASTERS[current]?.[key] || GENERATED[current]?.[key] || MASTERS.en[key] || key);
}

/** Like `t`, with placeholders such as "{name}" filled from `vars`. A placeholder without a value stays as it is. */
export function tf(key: WordKey, vars: Record<string, string | number | undefined>): string {
  return t(key).replace(/\{(\w+)\}/g, (placeholder, name: string, at: number, text: string) =>
    asFilled(vars[name] ?? placeholder, current, text.slice(at + placeholder.length)),
  );
}

/** Whether there is a text for a key that was built from outside data. */
export function isWordKey(key: string): key is WordKey {
  return Object.hasOwn(english, key);
}

export const lookupLanguage = () => current;

/** Sets the language from any language tag, and the page's direction with it. */
export function setLang(lang: string) {
  current = appLanguage(lang);
  document.documentElement.lang = current;
  document.documentElement.dir = writingDirection(current);
}

const loaded = new Set<string>();

/** Loads the texts of a language once. If that fails, English is shown. */
export async function loadWords(lang: string): Promise<void> {
  const code = appLanguage(lang);
  if (code === 'en' || !languageOf(code) || loaded.has(code)) return;
  try {
    const { default: words } = (await import(`./window/${code}.json`)) as { default: Words };
    const layer = code === 'he' ? MASTERS : GENERATED;
    layer[code] = { ...words, ...layer[code] };
    loaded.add(code);
  } catch (failure) {
    console.error(`The words of "${code}" were not loaded`, failure);
  }
}

/** Matches the errors that the import of a missing file causes in the built app and in unit tests. */
const NOT_WRITTEN = /not found in bundle|Unknown variable dynamic import/;

/** The texts of a language's file; empty if there is no such file. */
export async function wordsIfWritten(read: () => Promise<{ default: Words }>): Promise<Words> {
  try {
    return (await read()).default;
  } catch (failure) {
    if (NOT_WRITTEN.test(String(failure))) return {};
    throw failure;
  }
}
