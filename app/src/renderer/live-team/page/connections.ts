// Limits the calls that run at once. The browser opens only six connections to one origin, and the time limit of a call
// runs on while the call waits for a connection. Two connections stay free for the polls, which ask every few seconds
// what the agents do. All other calls share four, and what the owner sends goes first. Calls that may take minutes use
// at most three of these four. A call with `mayLetGo` is cut off when another long call waits.

export type Lane = 'poll' | 'send' | 'read' | 'long';

const MOST = 4;
const MOST_LONG = 3;

export function makeLanes() {
  const waiting: Record<'send' | 'read' | 'long', (() => void)[]> = { send: [], read: [], long: [] };
  /** The calls that are cut off if another long call waits, oldest first. */
  const yielding = new Set<AbortController>();
  let open = 0;
  let openLong = 0;

  function next() {
    while (open < MOST) {
      const longMayStart = openLong < MOST_LONG;
      const start =
        waiting.send.shift() ?? (longMayStart ? waiting.long.shift() : undefined) ?? waiting.read.shift();
      if (!start) break;
      start();
    }
    const [oldest] = yielding;
    if (!waiting.long.length || openLong < MOST_LONG || !oldest) return;
    yielding.delete(oldest);
    oldest.abort();
  }

  /**
   * Runs `call` when its turn has come; its time limit starts then. With `mayLetGo`, `call` gets a signal that may stop
   * it from waiting for the platform's answer, while the work on the platform goes on.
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
