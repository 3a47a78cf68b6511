// A list that comes page by page. The first page replaces the loaded entries, later ones are added.
import type { ScreenContext } from '../host/index.ts';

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
  const state: Paged<Item> = { items: [], page: 0, total: 0, isLoading: false, hasFailed: false };
  const begin = ctx.newest();

  async function load(page: number) {
    const isWanted = begin();
    Object.assign(state, { page, isLoading: true, hasFailed: false });
    paint();
    try {
      const { items, total } = await read(page);
      if (!isWanted()) return;
      Object.assign(state, { items: merged(page === 1 ? [] : state.items, items), total });
    } catch {
      if (!isWanted()) return;
      state.hasFailed = true;
    }
    state.isLoading = false;
    paint();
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
