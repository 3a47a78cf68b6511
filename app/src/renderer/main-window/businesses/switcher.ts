import type { Business } from '../../../shared/records.ts';
import { iconEl } from '../../look/icons.ts';
import { $, el } from '../../shared/element.ts';
import { localize } from '../../words/bound-texts.ts';
import { t } from '../../words/lookup.ts';
import { businessDisplayName, businesses } from './record.ts';

/** With a single business there is nothing to choose, only its name to read. */
export function paintSwitcher(choose: (id: string) => unknown) {
  const open = businesses.items.find(({ id }) => id === businesses.selected);
  const name = el('span', 'name', () => (open ? businessDisplayName(open) : t('business_main')));
  name.dir = 'auto';
  if (businesses.items.length < 2) {
    const row = el('div', 'business-row');
    row.append(name);
    return fill(row);
  }
  const button = el('button', 'business-row');
  button.type = 'button';
  button.ariaHasPopup = 'menu';
  button.append(name, iconEl('chevron', 16), el('span', 'spinner'));
  const menu = makeMenu(choose);
  button.popoverTargetElement = menu;
  fill(button, menu);
}

export function paintFailedRead(sentence: () => string, retry: () => void) {
  const note = el('div', 'fail-note');
  const text = el('p', 'empty', sentence);
  text.role = 'alert';
  const button = el('button', '', () => t('request_retry'));
  button.type = 'button';
  button.onclick = () => {
    button.disabled = true;
    retry();
  };
  note.append(text, button);
  fill(note);
}

export function markSwitching(switching: boolean) {
  const place = $('business-switcher');
  place.ariaBusy = String(switching);
  if (switching) place.querySelector('.switch-failure')?.remove();
}

/** Stands until the next try. */
export function saySwitchFailed(sentence: () => string) {
  const note = el('p', 'switch-failure failure', sentence);
  note.role = 'alert';
  $('business-switcher').append(note);
}

function fill(...content: HTMLElement[]) {
  const place = $('business-switcher');
  const hadFocus = place.contains(document.activeElement);
  place.replaceChildren(...content);
  place.classList.remove('hidden');
  if (hadFocus) place.querySelector('button')?.focus();
  window.dispatchEvent(new Event('desktop-businesses-painted'));
}

/** The browser closes it on Escape and on a press elsewhere, and gives the focus back. */
function makeMenu(choose: (id: string) => unknown) {
  const menu = el('div', 'business-menu');
  menu.popover = 'auto';
  menu.role = 'menu';
  localize(menu, () => t('business_switch'), 'ariaLabel');
  menu.append(...businesses.items.map((business) => makeEntry(business, menu, choose)));
  menu.onkeydown = moveFocus;
  return menu;
}

function makeEntry(business: Business, menu: HTMLElement, choose: (id: string) => unknown) {
  const isOpen = business.id === businesses.selected;
  const entry = el('button', 'list-row');
  const name = el('span', 'name', () => businessDisplayName(business));
  name.dir = 'auto';
  entry.type = 'button';
  entry.role = 'menuitemradio';
  entry.ariaChecked = String(isOpen);
  entry.autofocus = isOpen;
  entry.append(name, iconEl('check', 16));
  entry.onclick = () => {
    menu.hidePopover();
    void choose(business.id);
  };
  return entry;
}

function moveFocus(event: KeyboardEvent) {
  const menu = event.currentTarget as HTMLElement;
  const entries = [...menu.querySelectorAll('button')];
  const at = entries.indexOf(document.activeElement as HTMLButtonElement);
  const next = { ArrowDown: at + 1, ArrowUp: at - 1, Home: 0, End: -1 }[event.key];
  if (event.key === 'Tab') menu.hidePopover();
  if (next === undefined) return;
  event.preventDefault();
  entries.at(next % entries.length)?.focus();
}
