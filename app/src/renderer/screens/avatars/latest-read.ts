import type { ScreenContext } from '../host/index.ts';

/** Reads what a view shows. `state` says whether it is loading or has failed. Only the latest read counts. */
export function latestRead(ctx: Pick<ScreenContext, 'newest'>, paint: () => void) {
  const begin = ctx.newest();
  const state = { isLoading: false, hasFailed: false };
  return {
    state,
    async run<Answer>(
      load: (isWanted: () => boolean) => Promise<Answer>,
      take: (answer: Answer) => void,
      { isQuiet = false } = {},
    ) {
      const isWanted = begin();
      Object.assign(state, { isLoading: !isQuiet, hasFailed: false });
      paint();
      try {
        const answer = await load(isWanted);
        if (!isWanted()) return;
        take(answer);
      } catch {
        if (!isWanted()) return;
        state.hasFailed = true;
      }
      state.isLoading = false;
      paint();
    },
  };
}
