// Does work for an element only when it comes near the visible part of the page, such as loading its picture.

/**
 * Like `new IntersectionObserver`, with a margin such as "300px" around the visible part. The margin also counts in
 * scrolling boxes: without it nothing beyond their edge would be near.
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
