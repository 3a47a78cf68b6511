// The entries of the desk, which is the list of all results: each result with the owner's review, and the filter.
import { readReview, type Review } from '../library/record.ts';
import { kindWord, revisionOf, type Result } from '../model/result.ts';
import { finder } from '../parts.ts';

export interface Entry {
  id: string;
  result: Result;
  review: Review;
  revision: string;
}

/** The filter of the list of results. It stays when another conversation is opened. */
export interface DeskFilter {
  query: string;
  kind: string;
  collection: string;
  favorite: boolean;
}

export const noFilter = (): DeskFilter => ({ query: '', kind: '', collection: '', favorite: false });

export const entriesOf = (
  results: Result[],
  reviews: ReadonlyMap<string, Review>,
  made: Parameters<typeof revisionOf>[1],
): Entry[] =>
  results.map((result) => ({
    id: result.url,
    result,
    review: reviews.get(result.key) ?? readReview(),
    revision: revisionOf(result, made),
  }));

export const titleOf = ({ review, result }: Entry) => review.title || result.title || kindWord(result.kind);

/** The ids of the entries that match the filter. */
export function foundIn(entries: Entry[], { query, kind, collection, favorite }: DeskFilter): Set<string> {
  const isFound = finder(query);
  const shown = entries.filter(
    ({ result, review }) =>
      (!kind || kind === result.kind) &&
      (!collection || collection === review.collection) &&
      (!favorite || review.favorite) &&
      isFound([result.title, review.title, review.collection, review.notes].join(' ')),
  );
  return new Set(shown.map(({ id }) => id));
}

export const canCompare = (chosen: Entry[]) =>
  chosen.length === 2 && chosen.every(({ result }) => result.kind === 'image');
