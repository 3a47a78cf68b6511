// Scrolls a focused control out from under a sticky bar, such as "Back" and "Continue" below a long form. The browser
// counts a covered control as visible, and the owner would press something that they can't see.

const GAP = 8;

export function startUncoveredFocus() {
  const hear = ({ target }: Event) => requestAnimationFrame(() => uncover(target as HTMLElement));
  document.addEventListener('focusin', hear, { passive: true });
}

function uncover(control: HTMLElement) {
  if (!control.isConnected || !control.matches(':focus-visible')) return;
  const { left, right, top, bottom } = control.getBoundingClientRect();
  const middle = (left + right) / 2;
  const below = barOver(control, middle, bottom - 2);
  if (below) scrollerOf(below).scrollBy(0, bottom + GAP - below.getBoundingClientRect().top);
  const above = !below && barOver(control, middle, top + 2);
  if (above) scrollerOf(above).scrollBy(0, top - GAP - above.getBoundingClientRect().bottom);
}

function barOver(control: HTMLElement, x: number, y: number): Element | undefined {
  let node = document.elementFromPoint(x, y);
  if (control.contains(node)) return undefined;
  for (; node && !node.contains(control); node = node.parentElement)
    if (getComputedStyle(node).position === 'sticky') return node;
  return undefined;
}

/** The scrolling element in which the bar is sticky. */
function scrollerOf(bar: Element): Element {
  let node = bar.parentElement;
  while (node && !/auto|scroll/.test(getComputedStyle(node).overflowY)) node = node.parentElement;
  return node ?? document.documentElement;
}
