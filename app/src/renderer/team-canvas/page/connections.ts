// The browser opens six connections to one origin, and what waits in it for a seventh uses up its time limit there. Two
// stay free for the polls; every other call waits here for one of four, what the owner sends first.

export type Lane = 'poll' | 'send' | 'read';

const MOST = 4;

export function makeLanes(most = MOST) {
  const waiting: Record<'send' | 'read', (() => void)[]> = { send: [], read: [] };
  let open = 0;

  function next() {
    while (open < most) {
      const start = waiting.send.shift() ?? waiting.read.shift();
      if (!start) return;
      open++;
      start();
    }
  }

  /** `call` starts when its turn has come, and so does its clock. */
  return async function inLane<Answer>(lane: Lane, call: () => Promise<Answer>): Promise<Answer> {
    if (lane === 'poll') return call();
    await new Promise<void>((resolve) => {
      waiting[lane].push(resolve);
      next();
    });
    try {
      return await call();
    } finally {
      open--;
      next();
    }
  };
}
