import { MASTERS, type WordKey } from '../../../words/lookup.ts';
import { searchable } from '../../../words/searchable.ts';

export const searchWords = (search: string) => searchable(search).split(/\s+/).filter(Boolean);

/** Whether every word occurs in the visible or the English text, so that English words find a row in any language. */
export function isHit(words: string[], shown: string, keys: WordKey[]): boolean {
  const text = searchable([shown, ...keys.map((key) => MASTERS.en[key])].join(' '));
  return words.every((word) => text.includes(word));
}
