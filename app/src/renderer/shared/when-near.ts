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
  /** The elements for which work is being done, each with an object that stands for its latest work. */
  const running = new Map<Element, object>();
  const observer = nearnessObserver((changes) => {
    for (const { target, isIntersecting } of changes) due[isIntersecting ? 'add' : 'delete'](target);
    goOn();
  }, near);

  function goOn() {
    for (const element of due) {
      if (running.size >= atOnce) return;
      const work = waiting.get(element);
      forget(element);
      if (work) void run(element, work);
    }
  }

  async function run(element: Element, work: () => unknown) {
    const latest = {};
    running.set(element, latest);
    try {
      await work();
    } finally {
      if (running.get(element) === latest) running.delete(element);
      goOn();
    }
  }

  function forget(element: Element) {
    due.delete(element);
    waiting.delete(element);
    observer.unobserve(element);
  }

  return {
    /**
     * Runs `work` once, as soon as the element is near. Earlier work for the element no longer counts as being done, so
     * that requests without an answer don't hold up those that follow a refresh.
     */
    watch(element: Element, work: () => unknown) {
      running.delete(element);
      waiting.set(element, work);
      observer.observe(element);
    },
    forget,
    /** Forgets all elements. Other elements may be watched afterwards. */
    forgetAll() {
      observer.disconnect();
      due.clear();
      running.clear();
      waiting = new WeakMap();
    },
  };
}
