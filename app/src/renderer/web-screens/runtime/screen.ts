// What every part of a web screen can use: the screen's context, and the elements that hold the screen and its dialogs.
import { createContext, useContext } from 'react';
import type { ScreenContext } from '../../screens/host/index.ts';

interface Stage {
  ctx: ScreenContext;
  /** Holds the dialogs, in the screen's language and theme. It lies outside `box`, because `box` may be hidden. */
  portal: HTMLElement;
  /** The element that holds the screen. */
  box: HTMLElement;
}

export const ScreenStage = createContext<Stage | null>(null);

export function useStage(): Stage {
  const stage = useContext(ScreenStage);
  if (!stage) throw new Error('This is drawn outside of a web screen');
  return stage;
}

/**
 * The same context that screens without React get: `toast`, `confirm`, `saveFile`, `window.openPath`, `webBase`. It is
 * a new object each time the owner comes back to the screen; questions asked through an old one are answered with no.
 */
export const useScreen = (): ScreenContext => useStage().ctx;
