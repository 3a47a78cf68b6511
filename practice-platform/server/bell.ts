/** Wakes requests that are held open until there is an answer. */
export function makeBell() {
  const waiting = new Set<() => void>();
  return {
    ring() {
      for (const wake of [...waiting]) wake();
    },
    /** Resolves at the next ring, but at the latest after `ms` or when the caller has disconnected. */
    heard(ms: number, gone: AbortSignal) {
      return new Promise<void>((resolve) => {
        const wake = () => {
          clearTimeout(timer);
          waiting.delete(wake);
          gone.removeEventListener('abort', wake);
          resolve();
        };
        const timer = setTimeout(wake, ms);
        waiting.add(wake);
        gone.addEventListener('abort', wake);
        if (gone.aborted) wake();
      });
    },
  };
}
