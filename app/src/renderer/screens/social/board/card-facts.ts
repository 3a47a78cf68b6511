// In which column of the board a piece of content (item) stands, and the status on its card.
import type { Item } from '../records.ts';
import { t } from '../words.ts';

export const BOARD_STAGES = ['idea', 'production', 'review', 'approved', 'scheduled', 'published'] as const;
type BoardStage = (typeof BOARD_STAGES)[number];

/** The column of an item; undefined for an archived item. */
export const columnOf = ({ stage }: Pick<Item, 'stage'>): BoardStage | undefined =>
  stage === 'measured' ? 'published' : BOARD_STAGES.find((one) => one === stage);

interface Standing {
  text: string;
  tone: 'rating' | 'warn' | 'accent' | '';
}

/** The status on the item's card. The first condition that the item meets decides. */
export function cardStatus(item: Item): Standing | undefined {
  const { stage, rating, openComments, addressedComments, cover, versionCount } = item;
  if (stage === 'idea') return rating ? { text: '★'.repeat(rating), tone: 'rating' } : undefined;
  if (openComments > 0) return { text: t('openComments', { n: openComments }), tone: 'warn' };
  if (addressedComments > 0) return { text: t('toCheck', { n: addressedComments }), tone: 'accent' };
  if (stage === 'production' && !cover) return { text: t('inProduction'), tone: '' };
  if (stage === 'review' && versionCount === 1) return { text: t('newVersion'), tone: 'accent' };
  return undefined;
}

/** Sorts items: the best rated first, and among equals the one changed last. */
export const byRating = (items: readonly Item[]) =>
  items.toSorted((one, other) => other.rating - one.rating || (one.updated < other.updated ? 1 : -1));
