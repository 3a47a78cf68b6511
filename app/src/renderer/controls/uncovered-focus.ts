// Scrolls a focused control out from under a sticky bar, such as "Back" and "Continue" below a long form. The browser
// counts a covered control as visible, and the owner would press something that they can't see.
import { scrollerOf } from '../shared/long-list.ts';

const GAP = 8;

export function startUncoveredFocus() {
  const look = (control: HTMLElement) => control.matches(':focus-visible') && uncover(control);
  const hear = ({ target }: Event) => requestAnimationFrame(() => look(target as HTMLElement));
  document.addEventListener('focusin', hear, { passive: true });
}

/** Scrolls the control out from under the sticky bar that covers it, if there is one. */
export function uncover(control: HTMLElement) {
  if (!control.isConnected) return;
  const { left, right, top, bottom } = control.getBoundingClientRect();
  const middle = (left + right) / 2;
  const bar = barOver(control, middle, bottom - 2) ?? barOver(control, middle, top + 2);
  if (!bar) return;
  const scroller = scrollerOf(bar) ?? document.documentElement;
  const [its, around] = [bar, scroller].map((part) => part.getBoundingClientRect()) as [DOMRect, DOMRect];
  const isAtEnd = its.top + its.bottom > around.top + around.bottom;
  scroller.scrollBy(0, isAtEnd ? bottom + GAP - its.top : top - GAP - its.bottom);
}

function barOver(control: HTMLElement, x: number, y: number): Element | undefined {
  let node = document.elementFromPoint(x, y);
  if (control.contains(node)) return undefined;
  for (; node && !node.contains(control); node = node.parentElement)
    if (getComputedStyle(node).position === 'sticky') return node;
  return undefined;
}
