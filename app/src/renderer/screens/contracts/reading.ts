import type { Shell } from './shell.ts';

/**
 * Reads something from the platform into the returned `state`, and calls `changed` after each change of `state`. If a
 * read fails, the last answer stays.
 */
export function readingOf<Answer>(
  { ctx, readings }: Pick<Shell, 'readings'> & { ctx: Pick<Shell['ctx'], 'newest'> },
  load: () => Promise<Answer>,
  changed: () => void,
) {
  const begin = ctx.newest();
  const state = { answer: undefined as Answer | undefined, failure: undefined as unknown, isLoading: true };
  let latest: Promise<void> | undefined;

  async function ask() {
    const isWanted = begin();
    Object.assign(state, { failure: undefined, isLoading: true });
    changed();
    try {
      const answer = await load();
      if (!isWanted()) return;
      state.answer = answer;
    } catch (failure) {
      if (!isWanted()) return;
      state.failure = failure;
    }
    state.isLoading = false;
    changed();
  }

  /** Resolves once the answer is in `state`. If another read begins meanwhile, this one waits for its answer, too. */
  async function read() {
    latest = ask();
    for (let awaited; awaited !== latest;) await (awaited = latest);
  }
  readings.add(read);
  return { state, read };
}
