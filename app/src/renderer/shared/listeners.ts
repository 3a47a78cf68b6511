/** A list of listeners for one event. If a listener throws, the others are still called. */
export function listeners<Told = void>() {
  const all = new Set<(told: Told) => void>();
  return {
    /** Returns a function that removes the listener. */
    add(listener: (told: Told) => void): () => void {
      all.add(listener);
      return () => void all.delete(listener);
    },
    tell(told: Told) {
      for (const listener of [...all]) {
        try {
          listener(told);
        } catch (failure) {
          reportError(failure);
        }
      }
    },
  };
}
