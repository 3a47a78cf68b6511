import { useEffect, type RefObject } from 'react';

/**
 * What is pressed loses the focus when that disables it. It has it again afterwards, unless the owner went on; where it
 * can't, `box` has it if it takes the focus (`tabIndex={-1}`), else its first control.
 */
export function useFocusBack(isBusy: boolean, box?: RefObject<HTMLElement | null>) {
  useEffect(() => {
    if (!isBusy) return undefined;
    const pressed = document.activeElement;
    return () => {
      const around = box?.current;
      const first = around?.querySelector(':is(input, select, textarea, button):enabled');
      for (const next of [pressed, around, first])
        if (document.activeElement === document.body && next instanceof HTMLElement) next.focus();
    };
  }, [isBusy, box]);
}
