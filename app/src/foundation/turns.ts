/** Work that names the same key runs one after the other, in the order asked; all other work runs side by side. */
export function makeTurns<Key = string>() {
  /** The end of the latest work that named each key. */
  const chains = new Map<Key, Promise<unknown>>();
  return {
    /**
     * Runs `work` once all earlier work on any of the keys has ended, well or not. All keys are taken in one step at
     * the call, so no two can wait for each other.
     */
    take<Result>(keys: Key[], work: () => Promise<Result>): Promise<Result> {
      const result = Promise.all(keys.map((key) => chains.get(key))).then(work);
      const ended = Promise.allSettled([result]).then(() => {
        for (const key of keys) if (chains.get(key) === ended) chains.delete(key);
      });
      for (const key of keys) chains.set(key, ended);
      return result;
    },
    /** Whether work on these keys would have to wait now. */
    isTaken: (keys: Key[]) => keys.some((key) => chains.has(key)),
    /** Resolves when all that was asked so far has ended. */
    ended: (): Promise<unknown> => Promise.all(chains.values()),
  };
}
