// One timer for everything that shows a running time. The timer runs only while something uses it.

const listeners = new Set<() => void>();
let timer: ReturnType<typeof setInterval> | undefined;

/** Calls `tick` once a second, until the returned function is called. */
export function everySecond(tick: () => void): () => void {
  listeners.add(tick);
  timer ??= setInterval(() => listeners.forEach((listener) => listener()), 1000);
  return () => {
    listeners.delete(tick);
    if (listeners.size) return;
    clearInterval(timer);
    timer = undefined;
  };
}
