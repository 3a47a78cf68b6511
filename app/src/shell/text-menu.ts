// The context menu for text, which replaces the browser's. Its script is only added to a document when needed.
import type { Session } from './browser/pipe.ts';

export interface TextMenuWords {
  cut: string;
  copy: string;
  paste: string;
  selectAll: string;
  copyLink: string;
  direction: 'ltr' | 'rtl';
}

export interface TextMenu {
  /** Shows the menu in the document of this script context. */
  show(frame: Session, context: number): Promise<void>;
  /** Sets the menu's theme, which it can't read in a foreign page. */
  wear(theme: string): void;
}

export function makeTextMenu(
  readScript: (file: string) => string,
  readWords?: () => Promise<TextMenuWords>,
): TextMenu {
  let theme = 'dark';
  return {
    async show(frame, context) {
      if (!readWords) return;
      const look = { words: await readWords(), theme, style: readScript('host-app/text-menu.css') };
      await frame.look(
        `${readScript('host-app/text-menu.js')}; showTextMenu(${JSON.stringify(look)})`,
        context,
      );
    },
    wear: (now) => void (theme = now),
  };
}

/** Pastes into the focused element, like the keyboard shortcut, also pictures and files. */
export const paste = (view: Session) =>
  view.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', key: 'Paste', commands: ['paste'] });
