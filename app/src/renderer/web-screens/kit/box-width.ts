import { createContext, useContext, useSyncExternalStore } from 'react';
import { useStage } from '../runtime/screen.ts';

/** The dialog or list whose width decides the layout inside it: null until it is drawn, undefined if there is none. */
export const WideBox = createContext<HTMLElement | null | undefined>(undefined);

/** The latest known width of each box: reading `clientWidth` forces a layout, and it's 0 while the box is hidden. */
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
    tell(); // even if another watcher has already stored this width
  });
  watch.observe(box);
  return () => watch.disconnect();
}

/** Whether the screen, or the dialog around this part, is at least `least` pixels wide. The window may be wider. */
export function useWideScreen(least = 760): boolean {
  const { box: screen } = useStage();
  const dialog = useContext(WideBox);
  const box = dialog === undefined ? screen : dialog;
  return useSyncExternalStore(
    (tell) => (box ? watchWidth(box, tell) : () => {}),
    () => !!box && widthOf(box) >= least,
  );
}
