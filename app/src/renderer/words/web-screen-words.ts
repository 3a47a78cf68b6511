// The texts that all web screens share, for each language but English. They are as large as the screens' code, so the
// window loads texts and code at the same time. `copy/` has no Hebrew file: each screen brings its own `words/he.json`.
import { webScreenLanguage } from '../../shared/languages.ts';
import { wordsIfWritten } from './lookup.ts';

export const webScreenWords = {
  copy: (language: string) => import(`../web-screens/copy/${language}.json`),
  locale: (language: string) => import(`../web-screens/runtime/locales/${language}.json`),
};

/** Loads the texts ahead of time. The screen loads each file again and reports failures. */
export function fetchWebScreenWords(tag: string) {
  const language = webScreenLanguage(tag);
  if (language === 'en') return;
  for (const read of Object.values(webScreenWords)) wordsIfWritten(() => read(language)).catch(() => {});
}
