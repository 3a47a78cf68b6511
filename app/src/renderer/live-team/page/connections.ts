// The browser opens six connections to one origin, and what waits in it for a seventh uses up its time limit there. Two
// stay free for the polls; every other call waits here for one of four, what the owner sends first. Calls that may take
// minutes hold three of the four at most. One that may let go does so when another long one waits.

export type Lane = 'poll' | 'send' | 'read' | 'long';

const MOST = 4;
const MOST_LONG = 3;

export function makeLanes(most = MOST, mostLong = MOST_LONG) {
  const waiting: Record<'send' | 'read' | 'long', (() => void)[]> = { send: [], read: [], long: [] };
  /** Calls that may let go, oldest first. */
  const yielding = new Set<AbortController>();
  let open = 0;
  let openLong = 0;

  function next() {
    while (open < most) {
      const longMayStart = openLong < mostLong;
      const start =
        waiting.send.shift() ?? (longMayStart ? waiting.long.shift() : undefined) ?? waiting.read.shift();
      if (!start) break;
      start();
    }
    const [oldest] = yielding;
    if (!waiting.long.length || openLong < mostLong || !oldest) return;
    yielding.delete(oldest);
    oldest.abort();
  }

  /**
   * `call` starts when its turn has come, and so does its clock. With `mayLetGo` its signal can fire long before the
   * answer: what it began goes on without anybody waiting for it.
   */
  return async function inLane<Answer>(
    lane: Lane,
    call: (letGo?: AbortSignal) => Promise<Answer>,
    mayLetGo = false,
  ): Promise<Answer> {
    if (lane === 'poll') return call();
    const isLong = Number(lane === 'long');
    const letGo = mayLetGo ? new AbortController() : undefined;
    await new Promise<void>((resolve) => {
      waiting[lane].push(() => {
        open++;
        openLong += isLong;
        if (letGo) yielding.add(letGo);
        resolve();
      });
      next();
    });
    try {
      return await call(letGo?.signal);
    } finally {
      open--;
      openLong -= isLong;
      if (letGo) yielding.delete(letGo);
      next();
    }
  };
}
