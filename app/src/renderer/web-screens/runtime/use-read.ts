import { useCallback, useEffect, useRef, useState } from 'react';
import { lifeOf } from '../../screens/host/index.ts';

export interface Read<Answer> {
  /** Nothing until it has come, or after a failure with nothing to keep. */
  data: Answer | undefined;
  /** Why the last try failed. `data` may still be there, from an earlier one. */
  error: unknown;
  /** After a change, and for "Try again". It never fails. `quiet` keeps what is shown until the answer has come. */
  reload(how?: { quiet?: boolean }): Promise<void>;
  /** For a write that answers what is read here. Once something else is read it changes nothing. */
  put(data: Answer): void;
}

/**
 * Reads at once, and anew when `key` changes, which says what is read. When the owner comes back to the screen it reads
 * quietly; while they are away it doesn't, whoever asks. Only the newest answer counts.
 */
export function useRead<Answer>(key: string, load: () => Promise<Answer>): Read<Answer> {
  const [state, setState] = useState<{ key?: string; data?: Answer; error?: unknown }>({});
  const current = useRef({ key, load, hasData: false });
  const begin = useRef<() => () => boolean>(undefined);
  const isOfKey = state.key === key;
  useEffect(() => {
    current.current = { key, load, hasData: isOfKey && state.data !== undefined };
  });

  const reload = useCallback(
    async ({ quiet = false } = {}) => {
      const isWanted = begin.current?.();
      if (!isWanted) return;
      if (!quiet) setState({ key });
      try {
        const data = await current.current.load();
        if (isWanted()) setState({ key, data });
      } catch (error) {
        if (isWanted())
          setState((before) => ({ ...(quiet && before.key === key ? before : { key }), error }));
      }
    },
    [key],
  );

  useEffect(() => {
    const end = new AbortController();
    const { newest, whenOutdated } = lifeOf(end.signal);
    begin.current = newest();
    whenOutdated(() => reload({ quiet: true }));
    void reload({ quiet: current.current.hasData });
    return () => {
      begin.current = undefined;
      end.abort();
    };
  }, [reload]);

  const put = useCallback(
    (data: Answer) => {
      if (current.current.key !== key) return;
      begin.current?.(); // an older answer on its way counts no more
      setState({ key, data });
    },
    [key],
  );

  return { data: isOfKey ? state.data : undefined, error: isOfKey ? state.error : undefined, reload, put };
}
