// The words that all web screens read, for each language but English. They are as long as the code, so the window asks
// for both together. In Hebrew the texts of `copy/` lie beside the code that says them.
import { webScreenLanguage } from '../../shared/languages.ts';
import { wordsIfWritten } from './lookup.ts';

export const webScreenWords = {
  copy: (language: string) => import(`../web-screens/copy/${language}.json`),
  locale: (language: string) => import(`../web-screens/runtime/locales/${language}.json`),
};

/** Ahead of time. The screen reads each file again, and hears what failed. */
export function fetchWebScreenWords(tag: string) {
  const language = webScreenLanguage(tag);
  if (language === 'en') return;
  for (const read of Object.values(webScreenWords)) wordsIfWritten(() => read(language)).catch(() => {});
}
