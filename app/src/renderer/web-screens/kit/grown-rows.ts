import { startTransition, useEffect, useRef, useState } from 'react';

/** More than any window shows at once. */
const FIRST_ROWS = 50;
const AFTER_PAINT = 250;
/** Whoever types the next letter meanwhile doesn't wait for rows that they won't see. */
const AFTER_SEARCH_MS = 300;

/**
 * A long collection stands at once: what lies below the window follows after the first paint, and the rest of a very long
 * one as its end comes near. `end` goes to an element after the last row. Another `search` begins with the first rows.
 */
export function useGrownRows<Row>(
  all: Row[],
  search = '',
): { rows: Row[]; end: (node: Element | null) => void } {
  const [shown, setShown] = useState({ count: FIRST_ROWS, search });
  if (shown.search !== search) setShown({ count: FIRST_ROWS, search });
  const watch = useRef<IntersectionObserver>(undefined);
  const growTo = (count: number) =>
    startTransition(() => setShown((before) => ({ ...before, count: Math.max(before.count, count) })));

  useEffect(() => {
    let later = 0;
    const frame = requestAnimationFrame(() => {
      later = window.setTimeout(growTo, search ? AFTER_SEARCH_MS : 0, AFTER_PAINT);
    });
    return () => {
      cancelAnimationFrame(frame);
      clearTimeout(later);
    };
  }, [search]);

  const { count } = shown;
  const hasMore = all.length > count;
  function end(node: Element | null) {
    watch.current?.disconnect();
    if (!node || !hasMore) return;
    watch.current = new IntersectionObserver(
      ([seen]) => seen?.isIntersecting && count >= AFTER_PAINT && growTo(count + AFTER_PAINT),
      { rootMargin: '1500px' },
    );
    watch.current.observe(node);
  }
  return { rows: hasMore ? all.slice(0, count) : all, end };
}
