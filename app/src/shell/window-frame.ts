// What only the window manager can do with one window.
import * as hints from './desktop/window-hints.ts';
import { keepSelection, keepSelectionOut } from './desktop/owners-selection.ts';
import type { Display } from './desktop/x11.ts';

export interface WindowFrame {
  readonly id: number;
  /** The desktop's own title bar. */
  addTitleBar(): void;
  /** The browser puts the app's name before each title that doesn't begin with it; this one stays as it is. */
  setTitle(title: string): void;
  /** It then stays above that window. */
  setParent(id: number): void;
  setSmallestSize(width: number, height: number): Promise<void>;
  /** Hides a new window and takes every state from it. A panel will stand above all others, without a taskbar button. */
  hideAfresh(options: { isPanel: boolean }): Promise<void>;
  hide(): Promise<void>;
  show(options: { focus: boolean }): Promise<void>;
  flash(): void;
  /** What `act` selects in this window doesn't replace what the owner has selected elsewhere. */
  keepSelection<Result>(act: () => Promise<Result>): Promise<Result>;
  /** Nor does what is selected in it while the owner is there. */
  keepSelectionOut(isOver: AbortSignal): Promise<void>;
}

export async function findFrame(
  display: Display,
  setTitle: (title: string) => Promise<unknown>,
): Promise<WindowFrame> {
  const id = await hints.findWindow(display, setTitle);
  return {
    id,
    addTitleBar: () => hints.addTitleBar(display, id),
    setTitle: (title) => hints.setTitle(display, id, title),
    setParent: (parent) => hints.setParent(display, id, parent),
    setSmallestSize: (width, height) => hints.setSmallestSize(display, id, width, height),
    hideAfresh: ({ isPanel }) => hints.hideWindow(display, id, isPanel ? hints.panelStates : []),
    hide: () => hints.hideWindow(display, id),
    show: (options) => hints.showWindow(display, id, options),
    flash: () => hints.flashWindow(display, id),
    keepSelection: (act) => keepSelection(display, id, act),
    keepSelectionOut: (isOver) => keepSelectionOut(display, id, isOver),
  };
}
