import { startTransition, useRef, useState } from 'react';
import { nearEnd, USUAL_STEP } from '../../shared/long-list.ts';

/**
 * The first rows of a collection, and more as their end comes near. `list` goes to the element
 * that holds the rows, or `end` to one after the last. Another `search` begins with the first rows.
 */
export function useGrownRows<Row>(
  all: Row[],
  search = '',
): { rows: Row[]; list: (node: Element | null) => void; end: (node: Element | null) => void } {
  const [shown, setShown] = useState({ count: USUAL_STEP, search });
  if (shown.search !== search) setShown({ count: USUAL_STEP, search });
  const near = useRef<ReturnType<typeof nearEnd>>(undefined);
  near.current ??= nearEnd(() =>
    startTransition(() => setShown((before) => ({ ...before, count: before.count + USUAL_STEP }))),
  );
  const hasMore = all.length > shown.count;
  // new ones for each drawing, so that it begins anew
  const end = (node?: Element | null) => near.current!.watch(hasMore && node);
  return {
    rows: hasMore ? all.slice(0, shown.count) : all,
    list: (node) => end(node?.lastElementChild),
    end,
  };
}
