// Keeps an answer of the platform up to date while it is shown. In React use `useLivePoll`.

export interface PollResult<Answer> {
  /** The last successful answer. */
  data: Answer | null;
  /** Why the last request failed. Null again once one succeeds. */
  error: unknown;
  /** When `data` arrived; 0 before that. */
  at: number;
}

/** The promise must settle once the signal fires, since the next request is only made after that. */
export type Fetcher<Answer> = (path: string, options: { signal: AbortSignal }) => Promise<Answer>;

const PAUSE_MS = 2000;
const GIVE_UP_MS = 10_000;

export const nothingYet = { data: null, error: null, at: 0 };

/** Asks at once, and 2 seconds after each answer, but not while the page is hidden. The returned function stops it. */
export function livePoll<Answer>(
  path: string,
  fetcher: Fetcher<Answer>,
  tell: (change: Partial<PollResult<Answer>>) => void,
): () => void {
  let pause: ReturnType<typeof setTimeout> | undefined;
  let inFlight: AbortController | undefined;
  let isOver = false;

  async function poll() {
    if (isOver || inFlight || document.hidden) return;
    const request = (inFlight = new AbortController());
    const giveUp = setTimeout(() => request.abort(), GIVE_UP_MS);
    try {
      const data = await fetcher(path, { signal: request.signal });
      if (!isOver) tell({ data, error: null, at: Date.now() });
    } catch (error) {
      if (!isOver) tell({ error });
    }
    clearTimeout(giveUp);
    inFlight = undefined;
    if (!isOver) pause = setTimeout(poll, PAUSE_MS);
  }

  function followPage() {
    clearTimeout(pause);
    void poll();
  }

  document.addEventListener('visibilitychange', followPage);
  void poll();
  return () => {
    isOver = true;
    clearTimeout(pause);
    inFlight?.abort();
    document.removeEventListener('visibilitychange', followPage);
  };
}
