// Which of the app's windows has the keyboard. A document can't tell: each one that an agent drives believes that it has it.
import { followActiveWindow } from './desktop/window-hints.ts';
import type { Display } from './desktop/x11.ts';

export interface KeyboardFocus {
  /** After a change of ours that the window manager may have no reason to tell: a new window, or one that was put away. */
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
