// What the host gives to everything that a screen draws.
import { createContext, useContext } from 'react';
import type { ScreenContext } from '../../screens/host/index.ts';

interface Stage {
  ctx: ScreenContext;
  /** Dialogs are drawn there, with the screen's language and theme, so that one left open never stands unseen. */
  portal: HTMLElement;
  /** The screen's box. */
  box: HTMLElement;
}

export const ScreenStage = createContext<Stage | null>(null);

export function useStage(): Stage {
  const stage = useContext(ScreenStage);
  if (!stage) throw new Error('This is drawn outside of a web screen');
  return stage;
}

/**
 * The same context that the other screens get: `toast`, `confirm`, `saveFile`, `window.openPath`, `webBase`. It is a new
 * one each time the owner comes back, and a question asked through the old one answers no.
 */
export const useScreen = (): ScreenContext => useStage().ctx;
