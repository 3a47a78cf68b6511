// The window's one menu, at a button, a row or the pointer. Drawn in the top layer, where no scrolling list cuts it.
import { iconEl } from '../look/icons.ts';
import { walkByArrows } from '../shared/arrow-keys.ts';
import { el } from '../shared/element.ts';
import { t } from '../words/lookup.ts';
import { iconButton } from './icon-button.ts';
import { placeMenu, type MenuPlacing } from './menu-place.ts';
import { hold } from './redraw-when-free.ts';

export interface MenuEntry {
  label: string;
  /** Runs after the menu has closed and returned the focus. */
  run: () => unknown;
  /** Whether the entry is ticked. If this is given, the entry is a check box. */
  checked?: boolean;
  icon?: string;
  /** Muted text at the end of the line, such as a shortcut. */
  aside?: string;
  indent?: boolean;
  disabled?: boolean;
  danger?: boolean;
}

/** `false` leaves an entry out, so that callers can write `condition && entry`. */
export type MenuItem = MenuEntry | { heading: string } | { hint: string } | 'divider' | false;

interface MenuOptions extends MenuPlacing {
  /** Where the owner clicked. Without `at` the menu opens at its anchor. */
  at?: { x: number; y: number };
  label?: string;
  onClose?: () => void;
}

const ENTRIES = '.menu-entry:enabled';

let open: { anchor: HTMLElement; close: () => void } | undefined;

/** Opens a menu and closes any other. A second press on a menu's own button only closes the menu. */
export function openMenu(anchor: HTMLElement, items: MenuItem[], options: MenuOptions = {}) {
  const opener = !options.at && anchor.ariaHasPopup ? anchor : undefined;
  const wasOpen = opener && open?.anchor === opener;
  closeMenu();
  if (wasOpen) return;

  const menu = makeMenu(items, options.label);
  const listening = new AbortController();
  const release = hold(anchor);
  const focusedBefore = document.activeElement;
  const close = () => {
    open = undefined;
    listening.abort();
    const hadFocus = menu.contains(document.activeElement);
    menu.hidePopover();
    menu.remove();
    // the focus is given back before the class is removed: some rows show their "⋯" button only while its menu is open
    // or the button has the focus
    if (hadFocus) giveFocusBack(anchor, focusedBefore);
    anchor.classList.remove('menu-open');
    if (opener) opener.ariaExpanded = 'false';
    release();
    options.onClose?.();
  };
  open = { anchor, close };
  anchor.classList.add('menu-open');
  if (opener) opener.ariaExpanded = 'true';

  // the menu goes into an open dialog, since the page around a modal dialog can't be used
  (anchor.closest('dialog, .modal, [popover]') ?? document.body).append(menu);
  menu.showPopover();
  stand(menu, anchor, options);
  (menu.querySelector<HTMLElement>(ENTRIES) ?? menu).focus({ preventScroll: true });
  closeWhenLeft(menu, opener, listening.signal);
}

export function closeMenu() {
  open?.close();
}

/** Opens a menu by right click, the menu key or Shift+F10 on `row`. `items` is called each time. */
export function offerMenu(row: HTMLElement, items: () => MenuItem[]) {
  row.addEventListener('contextmenu', (event) => {
    if (event.target instanceof HTMLInputElement) return;
    event.preventDefault();
    event.stopPropagation();
    openMenu(row, items(), { at: { x: event.clientX, y: event.clientY } });
  });
  row.addEventListener('keydown', (event) => {
    if (event.key !== 'ContextMenu' && !(event.key === 'F10' && event.shiftKey)) return;
    event.preventDefault();
    event.stopPropagation();
    openMenu(row, items());
  });
}

/** The "⋯" button of a row. The button's clicks and keys don't trigger the row itself. */
export function menuButton(className: string, items: () => MenuItem[], label = () => t('nav_options')) {
  const button = iconButton('more', label, () => openMenu(button, items()), 16);
  button.className += ` ${className}`;
  button.ariaHasPopup = 'menu';
  button.addEventListener('click', (event) => event.stopPropagation());
  button.onkeydown = (event) => {
    if (event.key === 'Enter' || event.key === ' ') event.stopPropagation();
  };
  return button;
}

function makeMenu(items: MenuItem[], label?: string) {
  const menu = el('div', 'floating-menu');
  // "manual" instead of "auto", with which the right mouse button's release would close the menu
  menu.popover = 'manual';
  menu.role = 'menu';
  menu.ariaLabel = label ?? null;
  menu.tabIndex = -1;
  menu.append(...items.filter((item) => item !== false).map(makeItem));
  walkByArrows(menu, ENTRIES);
  menu.onclick = (event) => event.stopPropagation();
  menu.oncontextmenu = (event) => event.preventDefault();
  menu.onkeydown = (event) => {
    if (event.ctrlKey || event.metaKey || event.altKey) return;
    event.stopPropagation();
    if (event.key === 'Escape') event.preventDefault();
    if (event.key === 'Escape' || event.key === 'Tab') closeMenu();
  };
  return menu;
}

function makeItem(item: Exclude<MenuItem, false>): HTMLElement {
  if (item === 'divider') return el('hr');
  if ('heading' in item) return el('div', 'menu-heading', item.heading);
  if ('hint' in item) return el('p', 'menu-hint', item.hint);

  const entry = el('button', 'menu-entry');
  entry.type = 'button';
  entry.tabIndex = -1;
  entry.disabled = item.disabled ?? false;
  entry.role = item.checked === undefined ? 'menuitem' : 'menuitemcheckbox';
  if (item.checked !== undefined) entry.ariaChecked = String(item.checked);
  entry.classList.toggle('indent', item.indent ?? false);
  entry.classList.toggle('danger', item.danger ?? false);
  if (item.icon) entry.append(iconEl(item.icon, 16));
  entry.append(el('bdi', 'menu-words', item.label));
  if (item.aside) entry.append(el('bdi', 'menu-aside', item.aside));
  if (item.checked) entry.append(iconEl('check', 14));
  // the entry under the pointer gets the focus, so that only one entry is highlighted
  entry.onpointermove = () => entry.focus({ preventScroll: true });
  entry.onclick = async () => {
    closeMenu();
    await item.run();
  };
  return entry;
}

function stand(menu: HTMLElement, anchor: HTMLElement, { at, ...placing }: MenuOptions) {
  const own = menu.getBoundingClientRect();
  const { x, y } = placeMenu(
    own,
    at ? new DOMRect(at.x, at.y) : anchor.getBoundingClientRect(),
    { width: innerWidth, height: innerHeight, rtl: getComputedStyle(anchor).direction === 'rtl' },
    placing,
  );
  menu.style.translate = `${Math.round(x - own.x)}px ${Math.round(y - own.y)}px`;
}

function closeWhenLeft(menu: HTMLElement, opener: Element | undefined, signal: AbortSignal) {
  const options = { capture: true, signal };
  // a press on the opener is left to its click, which closes the menu
  const closeIfElsewhere = ({ target }: Event) => {
    if (!menu.contains(target as Node) && !opener?.contains(target as Node)) closeMenu();
  };
  document.addEventListener('pointerdown', closeIfElsewhere, options);
  document.addEventListener('focusin', closeIfElsewhere, options);
  document.addEventListener('wheel', closeIfElsewhere, { ...options, passive: true });
  for (const name of ['blur', 'resize', 'desktop-language-change']) {
    window.addEventListener(name, closeMenu, { signal });
  }
}

function giveFocusBack(anchor: HTMLElement, focusedBefore: Element | null) {
  anchor.focus({ preventScroll: true });
  if (document.activeElement !== anchor && focusedBefore instanceof HTMLElement) focusedBefore.focus();
}
