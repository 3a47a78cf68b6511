// How many things wait for the owner, on the bell and in the menu's row.
import { $, el } from '../../../shared/element.ts';
import { formatNumber } from '../../../words/figures.ts';

const mostShown = 99;

let waiting = 0;

export function showWaitingCount(count: number) {
  waiting = count;
  $('inbox-count').textContent = count > mostShown ? `${mostShown}+` : countText();
  const inMenu = document.getElementById('nav-inbox-count');
  if (inMenu) inMenu.textContent = countText();
}

export function menuCount(): HTMLElement {
  const count = el('span', 'waiting-count', countText());
  count.id = 'nav-inbox-count';
  return count;
}

const countText = () => (waiting ? formatNumber(waiting) : '');
