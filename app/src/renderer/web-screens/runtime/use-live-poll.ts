import { useEffect, useEffectEvent, useState } from 'react';
import { livePoll, nothingYet, type Fetcher, type PollResult } from './live-poll.ts';

/** Reads `path` every 2 seconds while the part that uses this hook is shown. An empty path reads nothing. */
export function useLivePoll<Answer>(
  path: string | null | undefined,
  fetcher: Fetcher<Answer>,
): PollResult<Answer> {
  const [kept, setKept] = useState<PollResult<Answer> & { path?: string }>(nothingYet);
  const ask = useEffectEvent(fetcher);
  useEffect(() => {
    if (!path) return undefined;
    return livePoll<Answer>(
      path,
      (...asked) => ask(...asked),
      (change) => setKept((before) => ({ ...(before.path === path ? before : nothingYet), path, ...change })),
    );
  }, [path]);
  return path && kept.path === path ? kept : nothingYet;
}
