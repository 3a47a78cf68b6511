import { useEffect, useLayoutEffect, useRef, type RefObject } from 'react';

/**
 * What is pressed loses the focus when that disables it. It has it again afterwards, unless the owner went on; where it
 * can't, `box` has it if it takes the focus (`tabIndex={-1}`), else its first control.
 */
export function useFocusBack(isBusy: boolean, box?: RefObject<HTMLElement | null>) {
  const pressed = useRef<Element>(null);
  // within the frame that disables it, after which nobody knows any more what it was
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
          next.focus({ preventScroll: true }); // the owner may read further down by now
    };
  }, [isBusy, box]);
}
