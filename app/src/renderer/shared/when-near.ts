// Does work for an element only when it comes near the visible part of the page, such as loading its picture.

/**
 * Like `new IntersectionObserver`, with a margin such as "300px" around the visible part. The margin also counts in
 * scrolling boxes: without it nothing beyond their edge would be near.
 */
export const nearnessObserver = (notice: IntersectionObserverCallback, near: string) =>
  new IntersectionObserver(notice, { rootMargin: near, scrollMargin: near } as IntersectionObserverInit);

/**
 * `atOnce` limits for how many elements work is done at the same time. An element that is scrolled away before its turn
 * waits until it is near again, so that it doesn't delay what the owner sees.
 */
export function whenNear(near: string, atOnce = Infinity) {
  let waiting = new WeakMap<Element, () => unknown>();
  /** The elements that are near, until their turn comes. */
  const due = new Set<Element>();
  let running = 0;
  const observer = nearnessObserver((changes) => {
    for (const { target, isIntersecting } of changes) due[isIntersecting ? 'add' : 'delete'](target);
    goOn();
  }, near);

  function goOn() {
    for (const element of due) {
      if (running >= atOnce) return;
      const work = waiting.get(element);
      forget(element);
      if (work) void run(work);
    }
  }

  async function run(work: () => unknown) {
    running++;
    try {
      await work();
    } finally {
      running--;
      goOn();
    }
  }

  function forget(element: Element) {
    due.delete(element);
    waiting.delete(element);
    observer.unobserve(element);
  }

  return {
    /** Runs `work` once, as soon as the element is near. */
    watch(element: Element, work: () => unknown) {
      waiting.set(element, work);
      observer.observe(element);
    },
    forget,
    /** Forgets all elements. Other elements may be watched afterwards. */
    forgetAll() {
      observer.disconnect();
      due.clear();
      waiting = new WeakMap();
    },
  };
}
