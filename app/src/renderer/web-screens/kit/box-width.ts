import { createContext, useContext, useSyncExternalStore } from 'react';
import { useStage } from '../runtime/screen.ts';

/** A dialog around its content; the screen's box where there is none. */
export const WideBox = createContext<HTMLElement | null | undefined>(undefined);

/** While its box isn't seen it has no width, and what it holds keeps its shape. */
const lastWidths = new WeakMap<HTMLElement, number>();

function widthOf(box: HTMLElement) {
  if (box.clientWidth) lastWidths.set(box, box.clientWidth);
  return lastWidths.get(box) ?? 0;
}

/** Whether the screen, or the dialog around this part, is at least that wide. The window's width says nothing. */
export function useWideScreen(least = 760): boolean {
  const { box: screen } = useStage();
  const dialog = useContext(WideBox);
  const box = dialog === undefined ? screen : dialog;
  return useSyncExternalStore(
    (tell) => {
      if (!box) return () => {};
      const watch = new ResizeObserver(tell);
      watch.observe(box);
      return () => watch.disconnect();
    },
    () => !!box && widthOf(box) >= least,
  );
}
