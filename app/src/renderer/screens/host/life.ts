// Timers, polls, listeners and object addresses that end with a signal.
import { onOutdated } from '../../shared/outdated.ts';

type Stop = () => void;

/** Between two steps of what the owner began. It goes on after the leave, as their calls do. */
export const stepPause = (ms: number) => new Promise<void>((done) => setTimeout(done, ms));

export function lifeOf(signal: AbortSignal) {
  /** Runs `end` at the leave, at once when that is past. The answer runs it earlier; it runs only once. */
  function onLeave(end: () => void): Stop {
    let isDue = true;
    function stop() {
      signal.removeEventListener('abort', stop);
      if (!isDue) return;
      isDue = false;
      end();
    }
    if (signal.aborted) stop();
    else signal.addEventListener('abort', stop);
    return stop;
  }

  function later(ms: number, run: () => unknown): Stop {
    const timer = setTimeout(() => {
      stop();
      run();
    }, ms);
    const stop = onLeave(() => clearTimeout(timer));
    return stop;
  }

  /** The pause begins when a turn has ended, so slow answers never pile up. Turns are skipped while the window is hidden. */
  function every(ms: number, run: () => unknown, { whileHidden = false } = {}): Stop {
    let isStopped = false;
    let stopPause = later(ms, turn);
    async function turn() {
      try {
        if (whileHidden || !document.hidden) await run();
      } finally {
        if (!isStopped) stopPause = later(ms, turn);
      }
    }
    return () => {
      isStopped = true;
      stopPause();
    };
  }

  /** For the window, the document and whatever else stays. A screen's own nodes go with their listeners. */
  function listen<Heard extends Event>(
    target: EventTarget,
    type: string,
    hear: (event: Heard) => void,
  ): Stop {
    target.addEventListener(type, hear as EventListener);
    return onLeave(() => target.removeEventListener(type, hear as EventListener));
  }

  /** What is shown may not be true any more: it is read again, without taking anything from the owner. */
  const whenOutdated = (read: (hasReturned: boolean) => unknown): Stop =>
    onLeave(onOutdated((hasReturned) => void read(hasReturned)));

  function objectUrl(blob: Blob): string {
    const address = URL.createObjectURL(blob);
    onLeave(() => URL.revokeObjectURL(address));
    return address;
  }

  /**
   * For requests of which only the newest counts: `const begin = ctx.newest()` once, `const isWanted = begin()` before
   * each. It turns false with the next request and at the leave.
   */
  function newest(): () => () => boolean {
    let begun = 0;
    return () => {
      const own = ++begun;
      return () => own === begun && !signal.aborted;
    };
  }

  return { onLeave, later, every, listen, whenOutdated, objectUrl, newest };
}
