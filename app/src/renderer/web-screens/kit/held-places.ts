import { useEffect, useRef, useState, type PointerEvent } from 'react';
import { withPlaces } from '../../shared/held-places.ts';

const none: ReadonlySet<string> = new Set();

/** `heldPlaces` for a list of React. `place` belongs to what lies around the rows, `gone` are the keys of inert ones. */
export function useHeldPlaces<Row>(now: Row[], keyOf: (row: Row) => string, isWanted = true) {
  const [isPressed, setPressed] = useState(false);
  const before = useRef(now);
  const held = isWanted && isPressed ? withPlaces(before.current, now, keyOf) : { rows: now, gone: none };
  useEffect(() => {
    before.current = held.rows;
  });
  const place = isWanted
    ? {
        // a heading sorts
        onPointerDown: ({ target }: PointerEvent) => setPressed(!(target as Element).closest('thead')),
        onPointerLeave: () => setPressed(false),
      }
    : undefined;
  return { ...held, place };
}
