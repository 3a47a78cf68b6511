/** A longer time would make a timer fire at once. */
const LONGEST_MS = 2 ** 31 - 1;

/** Timers that stop together, for what an area does later by itself. */
export function openTimers() {
  const running = new Set<NodeJS.Timeout>();
  return {
    later(ms: number, work: () => unknown) {
      const timer = setTimeout(
        () => {
          running.delete(timer);
          void work();
        },
        Math.min(ms, LONGEST_MS),
      );
      running.add(timer);
      return timer;
    },
    stop: () => running.forEach(clearTimeout),
  };
}
