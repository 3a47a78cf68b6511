// The ideas on display: pages of the library under one filter, with generated ideas before them.
import type { AppIdea, Category } from './ideas.ts';

export const PAGE = 60;

interface IdeaSource {
  page(offset: number, category?: Category): Promise<AppIdea[]>;
}

/** The first page, which replaces the list, or the next one, which continues it. */
type Part = 'first' | 'further';

interface IdeasState {
  ideas: AppIdea[];
  filter?: Category;
  loading?: Part;
  hasMore: boolean;
  trouble?:
    { key: 'load_failed'; failure: unknown; part: Part } | { key: 'generate_failed'; failure: unknown };
}

export type HeldIdeas = ReturnType<typeof heldIdeas>;

/** A generated idea, and the filter that was active when it was generated. */
export type Generated = [idea: AppIdea, filter?: Category];

/**
 * `begin` is called before each read, and returns a function that tells whether that read is still the newest.
 * `generated` ideas are kept, since the platform never returns them again.
 */
export function heldIdeas(
  source: IdeaSource,
  begin: () => () => boolean,
  onChange: () => void,
  generated: Generated[] = [],
) {
  const state: IdeasState = { ideas: [], hasMore: true };
  /** How many ideas were read from the library. */
  let offset = 0;
  /** The generated ideas that belong to the filter's category, or that were generated while this filter was active. */
  const generatedFor = (filter?: Category) =>
    generated.flatMap(([idea, under]) => (!filter || [idea.category, under].includes(filter) ? [idea] : []));

  function change(patch: Partial<IdeasState>) {
    Object.assign(state, patch);
    onChange();
  }

  async function load(loading: Part) {
    const isWanted = begin();
    const from = loading === 'first' ? 0 : offset;
    const staysTold = loading === 'further' && state.trouble?.key === 'generate_failed';
    change({ loading, trouble: staysTold ? state.trouble : undefined });
    let page: AppIdea[];
    try {
      page = await source.page(from, state.filter);
    } catch (failure) {
      if (isWanted()) change({ loading: undefined, trouble: { key: 'load_failed', failure, part: loading } });
      return;
    }
    if (!isWanted()) return;
    offset = from + page.length;
    const ideas = [...(loading === 'first' ? generatedFor(state.filter) : state.ideas), ...page];
    change({ loading: undefined, ideas, hasMore: page.length >= PAGE });
  }

  /**
   * Loads a filter's first page. If that fails, an unchanged filter keeps its ideas; a new filter shows only the
   * generated ideas.
   */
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

  /**
   * Loads the next page because the owner has scrolled near the end. After a failure only a button loads: every further
   * scroll would ask the platform again, and hide what the owner is being told.
   */
  async function moreByScrolling() {
    if (state.trouble?.key !== 'load_failed') await more();
  }

  /**
   * Repeats only the load that failed: loading the first page again would take an owner far down the list back to the
   * top.
   */
  const retry = () => load(state.trouble?.key === 'load_failed' ? state.trouble.part : 'first');

  /** Adds generated ideas, which belong to the filter that is active now. */
  function take(made: AppIdea[]) {
    generated.unshift(...made.map((idea): Generated => [idea, state.filter]));
    change({ ideas: [...made, ...state.ideas] });
  }

  return {
    state: state as Readonly<IdeasState>,
    ...{ start, more, moreByScrolling, retry, take },
    fail: (failure: unknown) => change({ trouble: { key: 'generate_failed', failure } }),
    forgetTrouble: () => change({ trouble: undefined }),
  };
}
