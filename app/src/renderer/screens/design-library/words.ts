import { wordTable } from '../host/index.ts';
import { makingWords } from '../kits/making/index.ts';
import english from './words/en.json';

export const words = wordTable(english, (language) => import(`./words/${language}.json`), makingWords);
export const { t } = words;

/** A category without a translation is shown by its key. */
export function categoryName(key: string): string {
  if (key === 'system') return t('w:accountSidebar.systems');
  const word = `w:designLibrary.category.${key || 'other'}`;
  return words.has(word) ? words.t(word) : key.replaceAll('_', ' ');
}

export function categoryHint(key: string): string {
  const word = `w:designLibrary.categoryHint.${key}`;
  return words.has(word) ? words.t(word) : t('w:designLibrary.categoryHint.default');
}
