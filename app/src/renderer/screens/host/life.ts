// Timers, polls, listeners and object addresses that end when a signal is aborted.
import { newest as newestRequest } from '../../../shared/late-answers.ts';
import { onOutdated } from '../../shared/outdated.ts';

type Stop = () => void;

/** A pause between two steps of a longer task that the owner began. It isn't cut short when the screen is left. */
export const stepPause = (ms: number) => new Promise<void>((done) => setTimeout(done, ms));

export function lifeOf(signal: AbortSignal) {
  /** Runs `end` once: when the screen is left (at once if it already was), or when the returned function is called. */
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

  /** Resolves after `ms`, or never if the owner leaves the screen before that. */
  const pause = (ms: number) => new Promise<void>((resolve) => void later(ms, resolve));

  /** Calls `run` every `ms`, counted from the end of the last call; in a hidden window only with `whileHidden`. */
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

  /** Listens until the screen is left. Only for targets that outlive the screen, such as the window. */
  function listen<Heard extends Event>(
    target: EventTarget,
    type: string,
    hear: (event: Heard) => void,
  ): Stop {
    target.addEventListener(type, hear as EventListener);
    return onLeave(() => target.removeEventListener(type, hear as EventListener));
  }

  /** Calls `read` when the data on the screen may be outdated. `read` must not replace what the owner has typed. */
  const whenOutdated = (read: (hasReturned: boolean) => unknown): Stop =>
    onLeave(onOutdated((hasReturned) => void read(hasReturned)));

  function objectUrl(blob: Blob): string {
    const address = URL.createObjectURL(blob);
    onLeave(() => URL.revokeObjectURL(address));
    return address;
  }

  /**
   * Tells whether an answer still counts. Call `const begin = ctx.newest()` once, and `const isWanted = begin()` before
   * each request. `isWanted()` turns false with the next request and when the screen is left.
   */
  function newest(): () => () => boolean {
    const begin = newestRequest();
    return () => {
      const isNewest = begin();
      return () => isNewest() && !signal.aborted;
    };
  }

  return { onLeave, later, pause, every, listen, whenOutdated, objectUrl, newest };
}
