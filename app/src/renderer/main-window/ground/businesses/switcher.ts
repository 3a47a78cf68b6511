import type { Business } from '../../../../shared/records/basics.ts';
import { failedNote, loadingNote } from '../../../controls/load-notes.ts';
import { sayFailed } from '../../../controls/failure-lines.ts';
import { iconEl } from '../../../look/icons.ts';
import { walkByArrows } from '../../../shared/arrow-keys.ts';
import { $, el } from '../../../shared/element.ts';
import { localize } from '../../../words/bound-texts.ts';
import { friendlyError } from '../../../words/failure-sentences.ts';
import { t } from '../../../words/lookup.ts';
import { businessDisplayName, businesses } from './open-business.ts';

/** Shows the open business, with a menu of the others if there are any. */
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
  const wasOpen = $('business-switcher').querySelector('.business-menu:popover-open');
  fill(button, menu);
  if (wasOpen) menu.showPopover({ source: button });
}

export function paintReading() {
  fill(loadingNote('nav_businesses'));
}

export function paintFailedRead(failure: unknown, retry: () => unknown) {
  fill(failedNote(failure, retry, 'businesses_failed'));
}

export function markSwitching(switching: boolean) {
  const place = $('business-switcher');
  place.ariaBusy = String(switching);
  if (switching) place.querySelector('.switch-failure')?.remove();
}

/** Shows why a business wasn't opened, until the next try. */
export function saySwitchFailed(failure: unknown) {
  const note = sayFailed(el('p', 'switch-failure failure'), failure, () => friendlyError(failure));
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

/** The menu of businesses. The browser closes it on Escape or a press elsewhere, and returns the focus. */
function makeMenu(choose: (id: string) => unknown) {
  const menu = el('div', 'business-menu');
  menu.popover = 'auto';
  menu.role = 'menu';
  localize(menu, () => t('business_switch'), 'ariaLabel');
  menu.append(...businesses.items.map((business) => makeEntry(business, menu, choose)));
  walkByArrows(menu, 'button');
  menu.onkeydown = ({ key }) => {
    if (key === 'Tab') menu.hidePopover();
  };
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
