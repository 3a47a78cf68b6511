/** A lock by key: work with the same key runs in the order of the calls, other work in parallel. */
export function makeTurns<Key = string>() {
  /** For each key, a promise that resolves when its latest work has ended. */
  const chains = new Map<Key, Promise<unknown>>();
  return {
    /** Runs `work` once all earlier work on any of the keys has ended. Takes all keys at once: no deadlock. */
    take<Result>(keys: Key[], work: () => Promise<Result>): Promise<Result> {
      const result = Promise.all(keys.map((key) => chains.get(key))).then(work);
      const ended = Promise.allSettled([result]).then(() => {
        for (const key of keys) if (chains.get(key) === ended) chains.delete(key);
      });
      for (const key of keys) chains.set(key, ended);
      return result;
    },
    /** Whether work on any of these keys is running or waiting. */
    isTaken: (keys: Key[]) => keys.some((key) => chains.has(key)),
    /** Resolves when all work so far has ended. */
    ended: (): Promise<unknown> => Promise.all(chains.values()),
  };
}
