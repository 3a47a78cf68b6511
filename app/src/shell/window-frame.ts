// Requests to the window manager for one window.
import * as hints from './desktop/window-hints.ts';
import { keepSelection, keepSelectionOut } from './desktop/owners-selection.ts';
import type { Display } from './desktop/x11.ts';

export interface WindowFrame {
  readonly id: number;
  /** Adds the desktop's own title bar. */
  addTitleBar(): void;
  /** Sets the exact title. The browser would add the app's name. */
  setTitle(title: string): void;
  /** Keeps the window above its parent. */
  setParent(id: number): void;
  setSmallestSize(width: number, height: number): Promise<void>;
  /**
   * Hides a new window and removes its states, such as "maximised". A panel will appear above all other
   * windows, without a taskbar button.
   */
  hideAfresh(options: { isPanel: boolean }): Promise<void>;
  hide(): Promise<void>;
  show(options: { focus: boolean }): Promise<void>;
  flash(): void;
  /** Runs `act` and then restores the text that the owner had selected, see `owners-selection.ts`. */
  keepSelection<Result>(act: () => Promise<Result>): Promise<Result>;
  /** Restores the owner's selected text whenever something is selected in this window, until `isOver` is aborted. */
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
