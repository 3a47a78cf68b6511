// Does work for an element only when it comes near the visible part of the page, such as loading its picture.

/**
 * Like `new IntersectionObserver`, with a margin around the visible part, such as "300px". The margin counts for the
 * window and for every scrolled box in it: a box would otherwise hide all beyond its edge.
 */
export const nearnessObserver = (notice: IntersectionObserverCallback, near: string) =>
  new IntersectionObserver(notice, { rootMargin: near, scrollMargin: near } as IntersectionObserverInit);

export function whenNear(near: string) {
  let waiting = new WeakMap<Element, () => unknown>();
  const observer = nearnessObserver((changes) => {
    for (const { target, isIntersecting } of changes) {
      const work = isIntersecting && waiting.get(target);
      if (!work) continue;
      forget(target);
      work();
    }
  }, near);

  function forget(element: Element) {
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
      waiting = new WeakMap();
    },
  };
}
