import { startTransition, useEffect, useRef, useState } from 'react';

/** More than any window shows at once. */
const FIRST_ROWS = 50;
const AFTER_PAINT = 250;

/**
 * A long collection stands at once: what lies below the window follows after the first paint, and the rest of a very long
 * one as its end comes near. `end` goes to an element after the last row.
 */
export function useGrownRows<Row>(all: Row[]): { rows: Row[]; end: (node: Element | null) => void } {
  const [count, setCount] = useState(FIRST_ROWS);
  const watch = useRef<IntersectionObserver>(undefined);
  const grow = (by: number) => startTransition(() => setCount((before) => before + by));

  useEffect(() => {
    const frame = requestAnimationFrame(() => setTimeout(grow, 0, AFTER_PAINT - FIRST_ROWS));
    return () => cancelAnimationFrame(frame);
  }, []);

  const hasMore = all.length > count;
  function end(node: Element | null) {
    watch.current?.disconnect();
    if (!node || !hasMore) return;
    watch.current = new IntersectionObserver(
      ([seen]) => seen?.isIntersecting && count >= AFTER_PAINT && grow(AFTER_PAINT),
      { rootMargin: '1500px' },
    );
    watch.current.observe(node);
  }
  return { rows: hasMore ? all.slice(0, count) : all, end };
}
