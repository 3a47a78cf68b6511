// Work for which nobody waits, a few milliseconds at a time.

interface Slices {
  /** How long it works between two frames. */
  ms?: number;
  /** So long the page may be busy before a slice comes all the same. */
  timeout?: number;
}

/** Answers how to ask for it. `work` goes on while it has time, and says whether something is left. */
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

/** Small pieces. The latest come first: what was drawn last is what the owner looks at. */
export function whenIdle(work: () => void) {
  due.push(work);
  goOn();
}

const REST_MS = 500;

/** Once the owner's hand has rested for a moment: for what holds the page longer than a frame, such as a large module. */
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
