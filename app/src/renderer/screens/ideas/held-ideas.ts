// The ideas on show: pages of the library under one filter, and before them those that were generated.
import type { AppIdea, Category } from './ideas.ts';

export const PAGE = 60;

export interface IdeaSource {
  page(offset: number, category?: Category): Promise<AppIdea[]>;
  generate(direction: string): Promise<AppIdea[]>;
}

export interface IdeasState {
  ideas: AppIdea[];
  filter?: Category;
  loading?: 'first' | 'further';
  hasMore: boolean;
  isGenerating: boolean;
  trouble?: { key: 'load_failed' | 'generate_failed'; failure: unknown };
}

export type HeldIdeas = ReturnType<typeof heldIdeas>;

/** `begin` is a screen's `newest()`. */
export function heldIdeas(source: IdeaSource, begin: () => () => boolean, onChange: () => void) {
  const state: IdeasState = { ideas: [], hasMore: true, isGenerating: false };
  /** How many of the ideas came from the library. */
  let offset = 0;
  /** Generated while the first page was on its way; that page must not sweep them off unseen. */
  let unseen: AppIdea[] = [];

  function change(patch: Partial<IdeasState>) {
    Object.assign(state, patch);
    onChange();
  }

  async function load(loading: 'first' | 'further') {
    const isWanted = begin();
    const from = loading === 'first' ? 0 : offset;
    change({ loading, trouble: undefined });
    let page: AppIdea[];
    try {
      page = await source.page(from, state.filter);
    } catch (failure) {
      if (isWanted()) change({ loading: undefined, trouble: { key: 'load_failed', failure } });
      return;
    }
    if (!isWanted()) return;
    offset = from + page.length;
    const ideas = [...(loading === 'first' ? unseen : state.ideas), ...page];
    change({ loading: undefined, ideas, hasMore: page.length >= PAGE });
  }

  /** When it fails, the ideas of the same filter stay and go on where they ended; those of another filter are gone. */
  function start(filter: Category | undefined) {
    unseen = [];
    if (filter !== state.filter) {
      offset = 0;
      Object.assign(state, { filter, ideas: [], hasMore: true });
    }
    return load('first');
  }

  async function more() {
    if (!state.loading && state.hasMore) await load('further');
  }

  /** False when nothing came of it. */
  async function generate(direction: string) {
    if (!direction || state.isGenerating) return false;
    change({ isGenerating: true, trouble: undefined });
    try {
      const made = await source.generate(direction);
      unseen = [...made, ...unseen];
      change({ isGenerating: false, ideas: [...made, ...state.ideas] });
      return true;
    } catch (failure) {
      change({ isGenerating: false, trouble: { key: 'generate_failed', failure } });
      return false;
    }
  }

  return { state: state as Readonly<IdeasState>, start, more, generate };
}
