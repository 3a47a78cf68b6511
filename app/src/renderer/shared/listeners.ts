/** Those who want to hear of one thing. A listener that fails doesn't keep the others from hearing it. */
export function listeners<Told = void>() {
  const all = new Set<(told: Told) => void>();
  return {
    /** Answers the way to stop listening. */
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
