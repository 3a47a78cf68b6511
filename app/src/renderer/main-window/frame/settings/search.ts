import { MASTERS, type WordKey } from '../../../words/lookup.ts';
import { searchable } from '../../../words/searchable.ts';

/** None for a search that is empty. */
export const searchWords = (search: string) => searchable(search).split(/\s+/).filter(Boolean);

/** Every word occurs in what is shown or in the English texts, so an English word finds its row in any language. */
export function isHit(words: string[], shown: string, keys: WordKey[]): boolean {
  const text = searchable([shown, ...keys.map((key) => MASTERS.en[key])].join(' '));
  return words.every((word) => text.includes(word));
}
