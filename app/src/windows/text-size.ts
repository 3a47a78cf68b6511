// The text size of the main window, the pages in it, and the windows for platform pages and avatar calls. The launcher
// and the approval window always have the normal size. The code that controls the browser (`shell/`) catches Ctrl with
// "+", "-", "0" or the wheel and fires "zoom-wish", which calls `stepTextSize`.
import { asNumber } from '../foundation/outside-values.ts';
import { loadConfig, saveConfig } from '../settings/settings-record.ts';
import type { ShellPage, ZoomStep } from '../shell/index.ts';

const [least, most, step] = [-3, 5, 0.5];

const pages = new Set<ShellPage>();

/** Rounds the level to halves within the bounds. 0 is the normal size. */
function clamp(level: unknown): number {
  return Math.min(most, Math.max(least, Math.round(asNumber(level) * 2) / 2 || 0));
}

const currentZoom = () => clamp(loadConfig().zoomLevel);

/** The number of the window's pixels for one CSS pixel of a page. */
export const zoomFactor = () => 1.2 ** currentZoom();

/** Changes the text size and returns the new level. "get" only returns the level. */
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
