// Scrolls the window and its scrollable parts (panes), to load what the page only loads then.
import { deepQ } from './shared/deep.ts';

export const swScrollInfo = () => ({
  y: scrollY,
  h: innerHeight,
  w: innerWidth,
  docH: document.documentElement.scrollHeight,
  docW: document.documentElement.scrollWidth,
  dpr: devicePixelRatio,
});

/** Scrolls without an animation, and waits until the page's scripts have noticed. */
export async function swScrollTo(y: number) {
  const before = scrollY;
  scrollTo({ left: 0, top: y, behavior: 'instant' });
  if (scrollY !== before) await new Promise((heard) => requestAnimationFrame(() => setTimeout(heard)));
  return { y: scrollY, max: Math.max(0, document.documentElement.scrollHeight - innerHeight) };
}

/** The original scroll position of each pane, kept in the document, since later calls need it. */
const kept = window as unknown as { __qve2SwitchingScrollPanes?: Map<Element, number> };

function isPane(element: HTMLElement): boolean {
  if (element.scrollHeight - element.clientHeight <= 40 || element.clientHeight < 80) return false;
  const { overflowY, visibility, display } = getComputedStyle(element);
  if (!/auto|scroll/.test(overflowY) || visibility === 'hidden' || display === 'none') return false;
  const { width, height } = element.getBoundingClientRect();
  return width >= 1 && height >= 1;
}

const moveTo = (pane: Element, top: number) => pane.scrollTo({ top, behavior: 'instant' });

export function swScrollInnerPanes({ action = 'step' }: { action?: string } = {}): {
  scrolled: number;
  remaining?: boolean;
} {
  const panes = (kept.__qve2SwitchingScrollPanes ??= new Map());
  if (action === 'restore') {
    for (const [pane, top] of panes) if (pane.isConnected) moveTo(pane, top);
    panes.clear();
    return { scrolled: 0 };
  }
  let scrolled = 0;
  let remaining = false;
  for (const pane of deepQ('*')) {
    if (scrolled === 12) break;
    if (!isPane(pane)) continue;
    if (!panes.has(pane)) panes.set(pane, pane.scrollTop);
    const next = Math.min(pane.scrollTop + pane.clientHeight, pane.scrollHeight - pane.clientHeight);
    if (next <= pane.scrollTop + 1) continue;
    if (action === 'status') {
      remaining = true;
      continue;
    }
    moveTo(pane, next);
    scrolled++;
    if (next + pane.clientHeight < pane.scrollHeight) remaining = true;
  }
  return { scrolled, remaining };
}
