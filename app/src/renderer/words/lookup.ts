// Every text of the interface comes from here. English is always present, other languages are loaded when needed.
import { appLanguage, languageOf, writingDirection } from '../../shared/languages.ts';
import { withKeysHere } from '../shared/keys.ts';
import { asFilled } from './isolated.ts';
import english from './window/en.json';

export type WordKey = keyof typeof english;
export type Words = Record<string, string>;

/** Words written by hand, by language. English and Hebrew are whole. */
export const MASTERS: Record<string, Words> & { en: Words } = { en: english };
/** Words translated from the masters, by language. */
export const GENERATED: Record<string, Words> = {};

let current = 'en';

/** The word in the window's language, else in English. An empty text counts as missing. */
export function t(key: WordKey): string {
  return withKeysHere(MASTERS[current]?.[key] || GENERATED[current]?.[key] || MASTERS.en[key] || key);
}

/** `t` with "{name}" filled from `vars`; a placeholder without a value stays as written. */
export function tf(key: WordKey, vars: Record<string, string | number | undefined>): string {
  return t(key).replace(/\{(\w+)\}/g, (placeholder, name: string, at: number, text: string) =>
    asFilled(vars[name] ?? placeholder, current, text.slice(at + placeholder.length)),
  );
}

/** For a key that is put together from what came from outside. */
export function isWordKey(key: string): key is WordKey {
  return Object.hasOwn(english, key);
}

export const lookupLanguage = () => current;

/** Takes any language tag; the page's language and direction follow. */
export function setLang(lang: string) {
  current = appLanguage(lang);
  document.documentElement.lang = current;
  document.documentElement.dir = writingDirection(current);
}

const loaded = new Set<string>();

/** Reads a language's words once. What can't be read shows in English. */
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

/** How the bundler and the unit tests say that a file isn't there. */
const NOT_WRITTEN = /not found in bundle|Unknown variable dynamic import/;

/** What a language's file says; nothing if it has none. */
export async function wordsIfWritten(read: () => Promise<{ default: Words }>): Promise<Words> {
  try {
    return (await read()).default;
  } catch (failure) {
    if (NOT_WRITTEN.test(String(failure))) return {};
    throw failure;
  }
}
