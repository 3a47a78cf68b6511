import { startTransition, useRef, useState } from 'react';
import { nearEnd, USUAL_STEP } from '../../shared/long-list.ts';

/**
 * Shows the first rows of a long collection, and adds more as the owner scrolls towards the end. Put `list` on the
 * element that holds the rows, or `end` on an element after the last row. For another `search`, only the first rows are
 * shown again.
 */
export function useRowsOnScroll<Row>(
  all: Row[],
  search = '',
): { rows: Row[]; list: (node: Element | null) => void; end: (node: Element | null) => void } {
  const [shown, setShown] = useState({ count: USUAL_STEP, search });
  if (shown.search !== search) setShown({ count: USUAL_STEP, search });
  const near = useRef<ReturnType<typeof nearEnd>>(undefined);
  near.current ??= nearEnd((steps) =>
    startTransition(() => setShown((before) => ({ ...before, count: before.count + USUAL_STEP * steps }))),
  );
  const hasMore = all.length > shown.count;
  // a new function for each drawing, so that React calls it again with the new last row
  const end = (node?: Element | null) => near.current!.watch(hasMore && node);
  return {
    rows: hasMore ? all.slice(0, shown.count) : all,
    list: (node) => end(node && node.lastElementChild),
    end,
  };
}
