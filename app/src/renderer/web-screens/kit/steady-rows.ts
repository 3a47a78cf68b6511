import { useEffect, useRef, useState, type PointerEvent } from 'react';
import { withPlaces } from '../../shared/steady-rows.ts';

const none: ReadonlySet<string> = new Set();

/**
 * Keeps the rows of a list in place from a press in it until the pointer leaves it. `listProps` goes on the element
 * around them; `gone` has the keys of removed rows that still keep their place.
 */
export function useSteadyRows<Row>(now: Row[], keyOf: (row: Row) => string, isWanted = true) {
  const [isPressed, setPressed] = useState(false);
  const before = useRef(now);
  const held = isWanted && isPressed ? withPlaces(before.current, now, keyOf) : { rows: now, gone: none };
  useEffect(() => {
    before.current = held.rows;
  });
  const listProps = isWanted
    ? {
        // a press on a column's heading sorts, so the rows may move
        onPointerDown: ({ target }: PointerEvent) => setPressed(!(target as Element).closest('thead')),
        onPointerLeave: () => setPressed(false),
      }
    : undefined;
  return { ...held, listProps };
}
