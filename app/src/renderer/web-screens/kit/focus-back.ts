import { useEffect, useLayoutEffect, useRef, type RefObject } from 'react';

/**
 * Gives the focus back to a button that was disabled while its action ran, unless the owner has moved on. If the button
 * has gone, the focus goes to `box` if that can have it (`tabIndex={-1}`), else to the first control in `box`.
 */
export function useFocusBack(isBusy: boolean, box?: RefObject<HTMLElement | null>) {
  const pressed = useRef<Element>(null);
  // a layout effect, since the browser soon drops the focus of a disabled button
  useLayoutEffect(() => {
    if (isBusy) pressed.current = document.activeElement;
  }, [isBusy]);
  useEffect(() => {
    if (!isBusy) return undefined;
    return () => {
      const around = box?.current;
      const first = around?.querySelector(':is(input, select, textarea, button):enabled');
      for (const next of [pressed.current, around, first])
        if (document.activeElement === document.body && next instanceof HTMLElement)
          next.focus({ preventScroll: true }); // doesn't scroll, since the owner may have scrolled on
    };
  }, [isBusy, box]);
}
