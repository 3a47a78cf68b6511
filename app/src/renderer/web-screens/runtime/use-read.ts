import { useCallback, useEffect, useRef, useState } from 'react';
import { lifeOf, readUpToDate } from '../../screens/host/index.ts';

export interface Read<Answer> {
  /** Undefined until the answer has come, or after a failure if there was no earlier answer. */
  data: Answer | undefined;
  /** Why the last read failed. `data` may still hold an earlier answer. */
  error: unknown;
  /** Reads again, after a change or a failure. Never throws. With `quiet` the shown data stays meanwhile. */
  reload(how?: { quiet?: boolean }): Promise<void>;
  /** Takes the answer of a save in place of reading again. Ignored if `key` has changed meanwhile. */
  put(data: Answer): void;
}

/**
 * Reads data at once, and again when `key`, which names the data, changes or when the owner comes back to the screen.
 * At a return, the shown data stays until the new data is there. Only the answer to the last request counts.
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
      // after a slow save, the `reload` of an earlier `key` may be called, which must read the data of the present
      // `key`
      const { key: now, load } = current.current;
      if (!quiet) setState({ key: now });
      try {
        const data = await readUpToDate(load, isWanted);
        if (isWanted()) setState({ key: now, data });
      } catch (error) {
        if (isWanted())
          setState((before) => ({ ...(quiet && before.key === now ? before : { key: now }), error }));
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
      begin.current?.(); // ignores an older answer that is still on its way
      setState({ key, data });
    },
    [key],
  );

  return { data: isOfKey ? state.data : undefined, error: isOfKey ? state.error : undefined, reload, put };
}
