import { screenWords } from '../kits/making/index.ts';
import english from './words/en.json';

export const { words, T, W } = screenWords(english, (language) => import(`./words/${language}.json`));

/** A category that only the platform knows is called by its key. */
export function categoryName(key: string): string {
  if (key === 'system') return W('accountSidebar.systems');
  const word = `w:designLibrary.category.${key || 'other'}`;
  return words.has(word) ? words.t(word) : key.replaceAll('_', ' ');
}

export function categoryHint(key: string): string {
  const word = `w:designLibrary.categoryHint.${key}`;
  return words.has(word) ? words.t(word) : W('designLibrary.categoryHint.default');
}
