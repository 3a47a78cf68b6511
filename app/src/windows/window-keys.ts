// To which page of the main window the owner's keys go.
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

/** Nothing happens for a page that has left meanwhile. */
export function focusPage(name: PlacedPageName | 'window') {
  const page = name === 'window' ? mainWindow()?.page : inSight[name]?.();
  page?.focus();
}

/** One of the window's shortcuts was pressed in another page, maybe of another window. What follows is typed there. */
export async function passShortcutOn(press: KeyPress, page: ShellPage) {
  const from = (['team', 'preview'] as const).find((name) => inSight[name]() === page);
  tellWindow('window:shortcut', press, from ?? '');
  // once it has heard of that it holds its keys; any sooner, and a letter would go where its focus was before
  await mainWindow()
    ?.page.run('0', { asGesture: false })
    .catch(() => {});
  if (!mainWindow()?.isFocused()) showMain();
  focusPage('window');
}
