// The ideas on show: pages of the library under one filter, and before them those that were generated.
import type { AppIdea, Category } from './ideas.ts';

export const PAGE = 60;

export interface IdeaSource {
  page(offset: number, category?: Category): Promise<AppIdea[]>;
}

export interface IdeasState {
  ideas: AppIdea[];
  filter?: Category;
  loading?: 'first' | 'further';
  hasMore: boolean;
  trouble?: { key: 'load_failed' | 'generate_failed'; failure: unknown };
}

export type HeldIdeas = ReturnType<typeof heldIdeas>;

/** An idea that was generated, and the filter under which that was. */
export type Generated = [idea: AppIdea, filter?: Category];

/** `begin` is a screen's `newest()`. The platform gives nobody the same `generated` ones again, so they stay. */
export function heldIdeas(
  source: IdeaSource,
  begin: () => () => boolean,
  onChange: () => void,
  generated: Generated[] = [],
) {
  const state: IdeasState = { ideas: [], hasMore: true };
  /** How many of the ideas came from the library. */
  let offset = 0;
  /** A filter shows those of its category, and those that were generated under it. */
  const generatedFor = (filter?: Category) =>
    generated.flatMap(([idea, under]) => (!filter || [idea.category, under].includes(filter) ? [idea] : []));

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
    const ideas = [...(loading === 'first' ? generatedFor(state.filter) : state.ideas), ...page];
    change({ loading: undefined, ideas, hasMore: page.length >= PAGE });
  }

  /** When it fails, the ideas of the same filter stay and go on where they ended; of another filter only the generated ones do. */
  function start(filter: Category | undefined) {
    if (filter !== state.filter) {
      offset = 0;
      Object.assign(state, { filter, ideas: generatedFor(filter), hasMore: true });
    }
    return load('first');
  }

  async function more() {
    if (!state.loading && state.hasMore) await load('further');
  }

  /** They belong to the filter that is open when they come. */
  function take(made: AppIdea[]) {
    generated.unshift(...made.map((idea): Generated => [idea, state.filter]));
    change({ ideas: [...made, ...state.ideas] });
  }

  return {
    state: state as Readonly<IdeasState>,
    ...{ start, more, take },
    fail: (failure: unknown) => change({ trouble: { key: 'generate_failed', failure } }),
    forgetTrouble: () => change({ trouble: undefined }),
  };
}
