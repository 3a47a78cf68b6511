// A list that comes page by page. The first page replaces the loaded entries, later ones are added.
import type { ScreenContext } from '../host/index.ts';
import { latestRead } from './latest-read.ts';

interface Page<Item> {
  items: Item[];
  total: number;
}

interface Paged<Item> {
  items: Item[];
  /** The last page that was requested; a retry requests it again. */
  page: number;
  total: number;
  isLoading: boolean;
  hasFailed: boolean;
}

/** Adds entries to a list. A newer version of a listed entry takes its place. */
export function merged<Item extends { id: string }>(listed: readonly Item[], more: readonly Item[]): Item[] {
  return [...new Map([...listed, ...more].map((item) => [item.id, item])).values()];
}

export function pagedList<Item extends { id: string }>(
  ctx: Pick<ScreenContext, 'newest'>,
  read: (page: number) => Promise<Page<Item>>,
  paint: () => void,
) {
  const reading = latestRead(ctx, paint);
  const state: Paged<Item> = Object.assign(reading.state, { items: [], page: 0, total: 0 });

  function load(page: number) {
    state.page = page;
    return reading.run(
      () => read(page),
      ({ items, total }) =>
        Object.assign(state, { items: merged(page === 1 ? [] : state.items, items), total }),
    );
  }

  return {
    state,
    load,
    /** Empties the list and reads it from the first page. */
    begin() {
      state.items = [];
      return load(1);
    },
    more: () => load(state.page + 1),
    retry: () => load(state.page),
    hasMore: () => !state.isLoading && !state.hasFailed && state.items.length < state.total,
  };
}
