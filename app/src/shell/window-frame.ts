// What only the window manager can do with one window.
import * as hints from './desktop/window-hints.ts';
import type { Display } from './desktop/x11.ts';

export interface WindowFrame {
  /** The desktop's own title bar. */
  addTitleBar(): void;
  setSmallestSize(width: number, height: number): Promise<void>;
  /** Above all others and without a taskbar button. */
  beAPanel(): void;
  hide(): Promise<void>;
  show(options: { focus: boolean }): void;
  flash(): void;
}

export async function findFrame(
  display: Display,
  setTitle: (title: string) => Promise<unknown>,
): Promise<WindowFrame> {
  const id = await hints.findWindow(display, setTitle);
  return {
    addTitleBar: () => hints.setTitleBar(display, id, true),
    setSmallestSize: (width, height) => hints.setSmallestSize(display, id, width, height),
    beAPanel() {
      hints.setAlwaysOnTop(display, id, true);
      hints.setTaskbarButton(display, id, false);
    },
    hide: () => hints.hideWindow(display, id),
    show: (options) => hints.showWindow(display, id, options),
    flash: () => hints.flashWindow(display, id),
  };
}
