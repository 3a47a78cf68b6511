import { useLayoutEffect, useRef } from 'react';
import { useStage } from '../runtime/screen.ts';

/** How far down a pane is, as its last event said: to ask it would lay the page out. */
const tops = new WeakMap<Element, number>();

/**
 * For things that take each other's room, named by `place`: each begins at its top. Who comes back to one finds it as
 * far down as before, and the focus where it was.
 */
export function useOwnPosition(place: string) {
  const { box } = useStage();
  const known = useRef(new Map<string, { top: number; focused: Element | null }>());
  useLayoutEffect(() => {
    const places = known.current;
    const pane = box.parentElement!;
    const { top = 0, focused } = places.get(place) ?? {};
    if ((tops.get(pane) ?? 0) !== top) pane.scrollTo({ top });
    tops.set(pane, top);
    if (document.activeElement === document.body && focused instanceof HTMLElement)
      focused.focus({ preventScroll: true });
    const follow = () => void tops.set(pane, pane.scrollTop);
    pane.addEventListener('scroll', follow, { passive: true });
    return () => {
      pane.removeEventListener('scroll', follow);
      const { activeElement } = document;
      places.set(place, {
        top: tops.get(pane) ?? 0,
        focused: box.contains(activeElement) ? activeElement : null,
      });
    };
  }, [box, place]);
}
