// The number of things that wait for the owner, on the bell and in the "···" menu.
import { $, el } from '../../../shared/element.ts';
import { formatNumber } from '../../../words/figures.ts';

const mostShown = 99;

let waiting = 0;

export function showWaitingCount(count: number) {
  waiting = count;
  $('waiting-count').textContent = shortCount(count);
  const inMenu = document.getElementById('nav-waiting-count');
  if (inMenu) inMenu.textContent = countText();
}

export function menuCount(): HTMLElement {
  const count = el('span', 'waiting-count', countText());
  count.id = 'nav-waiting-count';
  return count;
}

/** The text of a badge: empty for 0, and at most three characters. */
export const shortCount = (count: number) => (count > mostShown ? `${mostShown}+` : countText(count));

const countText = (count = waiting) => (count ? formatNumber(count) : '');
