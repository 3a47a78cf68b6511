// Does unimportant work in small slices while the page is idle.

interface Slices {
  /** How long a slice may work, in milliseconds. */
  ms?: number;
  /** The longest wait for a slice on a busy page, in milliseconds. */
  timeout?: number;
}

/**
 * The returned function requests a slice of idle time for `work`, which must stop once `hasTime()` is false. If `work`
 * returns true, it gets another slice.
 */
export function inSlices(work: (hasTime: () => boolean) => boolean, { ms = 4, timeout = 200 }: Slices = {}) {
  let isAsked = false;
  return function ask() {
    if (isAsked) return;
    isAsked = true;
    const slice = () => {
      isAsked = false;
      const end = performance.now() + ms;
      if (work(() => performance.now() < end)) ask();
    };
    requestIdleCallback(slice, { timeout });
  };
}

const due: (() => void)[] = [];
const goOn = inSlices((hasTime) => {
  while (due.length && hasTime()) due.pop()!();
  return due.length > 0;
});

/** Runs small work when the page is idle, latest first: that is probably what the owner sees. */
export function whenIdle(work: () => void) {
  due.push(work);
  goOn();
}

const REST_MS = 500;

/**
 * Resolves once the owner hasn't used the mouse or the keyboard for half a second. For work that blocks the page longer
 * than a frame, such as loading a large module.
 */
export function whenRested(): Promise<void> {
  return new Promise((resolve) => {
    const watch = new AbortController();
    let timer: ReturnType<typeof setTimeout>;
    function wait() {
      clearTimeout(timer);
      timer = setTimeout(() => {
        watch.abort();
        requestIdleCallback(() => resolve());
      }, REST_MS);
    }
    for (const type of ['pointermove', 'pointerdown', 'wheel', 'keydown'])
      window.addEventListener(type, wait, { capture: true, passive: true, signal: watch.signal });
    wait();
  });
}
