import { createContext, useContext, useSyncExternalStore } from 'react';
import { useStage } from '../runtime/screen.ts';

/** A dialog around its content; the screen's box where there is none. */
export const WideBox = createContext<HTMLElement | null | undefined>(undefined);

/** As last told. To ask the page would cost a layout each time; and a box that isn't seen has none, but keeps its shape. */
const widths = new WeakMap<HTMLElement, number>();

function widthOf(box: HTMLElement) {
  const width = widths.get(box) ?? box.clientWidth;
  if (width) widths.set(box, width);
  return width;
}

function watchWidth(box: HTMLElement, tell: () => void) {
  const watch = new ResizeObserver(([entry]) => {
    const width = entry?.contentRect.width;
    if (!width) return;
    widths.set(box, width);
    tell(); // also when another part has heard it first
  });
  watch.observe(box);
  return () => watch.disconnect();
}

/** Whether the screen, or the dialog around this part, is at least that wide. The window's width says nothing. */
export function useWideScreen(least = 760): boolean {
  const { box: screen } = useStage();
  const dialog = useContext(WideBox);
  const box = dialog === undefined ? screen : dialog;
  return useSyncExternalStore(
    (tell) => (box ? watchWidth(box, tell) : () => {}),
    () => !!box && widthOf(box) >= least,
  );
}
