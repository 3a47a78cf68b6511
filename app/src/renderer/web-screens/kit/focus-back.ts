import { useEffect, type RefObject } from 'react';

/**
 * What is pressed loses the focus when that disables it. It has it again afterwards, unless the owner went on; where it
 * can't, the first control of `box` has it.
 */
export function useFocusBack(isBusy: boolean, box?: RefObject<HTMLElement | null>) {
  useEffect(() => {
    if (!isBusy) return undefined;
    const pressed = document.activeElement;
    return () => {
      const first = box?.current?.querySelector(':is(input, select, textarea, button):enabled');
      for (const next of [pressed, first])
        if (document.activeElement === document.body && next instanceof HTMLElement) next.focus();
    };
  }, [isBusy, box]);
}
