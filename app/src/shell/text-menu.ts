// The menu for text that stands in for the browser's own. A document gets its script only when it asks for it.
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
  /** In the document of this script context. */
  show(frame: Session, context: number): Promise<void>;
  /** That of the app's own pages, which foreign ones don't know. */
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

/** As the keys would: into what has the focus, pictures and files too. */
export const paste = (view: Session) =>
  view.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', key: 'Paste', commands: ['paste'] });
