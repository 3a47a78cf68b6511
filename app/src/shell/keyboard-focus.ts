// Finds out from the window manager which of the app's windows has the focus. Documents can't be asked: those that an
// agent controls always believe that they have the focus.
import { followActiveWindow } from './desktop/window-hints.ts';
import type { Display } from './desktop/x11.ts';

export interface KeyboardFocus {
  /**
   * Tells the focused window again that it has the focus. Call this after opening or hiding a window, which may cause
   * no focus event.
   */
  settle(): void;
}

interface OwnWindow {
  systemNumber(): number | undefined;
  noteFocus(now: boolean): void;
}

export function followKeyboard(display: Display, windows: OwnWindow[]): KeyboardFocus {
  let active = 0;
  const tell = (hasKeyboard: boolean) =>
    windows.find((window) => window.systemNumber() === active)?.noteFocus(hasKeyboard);
  followActiveWindow(display, (id) => {
    if (id !== active) tell(false);
    active = id;
    tell(true);
  });
  return { settle: () => tell(true) };
}
