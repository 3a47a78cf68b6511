import type { Shell } from './shell.ts';

/** Reads something from the platform. `changed` runs after each change of `state`. A failure leaves the last answer. */
export function readingOf<Answer>(
  { ctx, readings }: Shell,
  load: () => Promise<Answer>,
  changed: () => void,
) {
  const begin = ctx.newest();
  const state = { answer: undefined as Answer | undefined, failure: undefined as unknown, isLoading: true };
  async function read() {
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
  readings.add(read);
  return { state, read };
}
