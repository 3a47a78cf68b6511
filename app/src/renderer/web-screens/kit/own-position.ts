import { useLayoutEffect, useRef } from 'react';
import { useStage } from '../runtime/screen.ts';

/** Each pane's scroll position, from its last scroll event: reading `scrollTop` would force a layout. */
const tops = new WeakMap<Element, number>();

/** For views that replace each other in a pane: a view that is opened again gets back its scroll position and focus. */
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
