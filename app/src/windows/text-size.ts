// One text size for the main window and every page in or beside it. The launcher and the approval sheet keep theirs.
//
// Ctrl with "+", "-", "0" or the wheel is handled once, for all pages: the shell takes it before any page does and tells
// "zoom-wish", which leads here. No page listens for these keys; a button asks `app:zoom`.
import { asNumber } from '../foundation/outside-values.ts';
import { loadConfig, saveConfig } from '../settings/settings-record.ts';
import type { ShellPage, ZoomStep } from '../shell/index.ts';

const [least, most, step] = [-3, 5, 0.5];

const pages = new Set<ShellPage>();

/** In halves, within the bounds; 0 is the normal size. */
function clamp(level: unknown): number {
  return Math.min(most, Math.max(least, Math.round(asNumber(level) * 2) / 2 || 0));
}

const currentZoom = () => clamp(loadConfig().zoomLevel);

/** How many of the window's pixels make one of a page's. */
export const zoomFactor = () => 1.2 ** currentZoom();

/** Answers the level after it. Anything but a step only asks. */
export function stepTextSize(action?: ZoomStep | 'get'): number {
  if (action === 'in') setZoom(currentZoom() + step);
  else if (action === 'out') setZoom(currentZoom() - step);
  else if (action === 'reset') setZoom(0);
  return currentZoom();
}

function setZoom(level: number) {
  saveConfig({ zoomLevel: clamp(level) });
  const factor = zoomFactor();
  for (const page of pages) page.setZoom(factor);
}

export function followTextSize(page: ShellPage) {
  pages.add(page);
  page.on('closed', () => pages.delete(page));
  page.setZoom(zoomFactor());
}
