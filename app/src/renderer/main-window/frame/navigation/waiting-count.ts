// How many things wait for the owner, on the bell and in the menu's row.
import { $, el } from '../../../shared/element.ts';
import { formatNumber } from '../../../words/figures.ts';

const mostShown = 99;

let waiting = 0;

export function showWaitingCount(count: number) {
  waiting = count;
  $('inbox-count').textContent = shortCount(count);
  const inMenu = document.getElementById('nav-inbox-count');
  if (inMenu) inMenu.textContent = countText();
}

export function menuCount(): HTMLElement {
  const count = el('span', 'waiting-count', countText());
  count.id = 'nav-inbox-count';
  return count;
}

/** For a badge: nothing for 0, and never more than three signs. */
export const shortCount = (count: number) => (count > mostShown ? `${mostShown}+` : countText(count));

const countText = (count = waiting) => (count ? formatNumber(count) : '');
