// Moves the keyboard focus between the pages of the main window.
import { tellWindow } from '../foundation/event-hub.ts';
import { canvasInSight } from '../pages/placed-pages.ts';
import { previewInSight } from '../pages/preview.ts';
import type { PlacedPageName } from '../shared/page-rect.ts';
import type { KeyPress } from '../shared/shortcut-keys.ts';
import type { ShellPage, ShellView } from '../shell/index.ts';
import { mainWindow, showMain } from './main-window.ts';

const inSight: Record<PlacedPageName, () => ShellView | undefined> = {
  team: canvasInSight,
  preview: previewInSight,
};

/** Gives the keyboard focus to a page. Does nothing if the page is no longer visible. */
export function focusPage(name: PlacedPageName | 'window') {
  const page = name === 'window' ? mainWindow()?.page : inSight[name]?.();
  page?.focus();
}

/** Reports a shortcut that was pressed in another page to the main window's own page, which also gets the focus. */
export async function passShortcutOn(press: KeyPress, page: ShellPage) {
  const from = (['team', 'preview'] as const).find((name) => inSight[name]() === page);
  tellWindow('window:shortcut', press, from ?? '');
  // waits until the page has handled the shortcut, or the next letters would go to the old focus
  await mainWindow()
    ?.page.run('0', { asGesture: false })
    .catch(() => {});
  if (!mainWindow()?.isFocused()) showMain();
  focusPage('window');
}
