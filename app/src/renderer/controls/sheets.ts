// The sheets of the page: boxes in the middle of the window, which keep the owner from using the page behind them. A
// sheet is open when it lacks the class "hidden".

import { isComposing } from '../shared/keys.ts';
import { listeners } from '../shared/listeners.ts';
import { FLOATING, lowerCover, raiseCover } from './top-layer.ts';

const fields = 'input, textarea, select';
const controls = `button, ${fields}, [tabindex="0"]`;
const toggled = listeners<{ sheet: HTMLElement; open: boolean }>();

export const onSheet = toggled.add;

/** Gives a sheet its close button, accessible name and focus handling. Closing always clicks `closeControl`. */
export function prepareSheet(sheet: HTMLElement, closeControl: HTMLElement) {
  sheet.role = 'dialog';
  sheet.ariaModal = 'true';
  const content = sheet.firstElementChild ?? sheet;
  const heading = content.querySelector('h2');
  if (heading) {
    heading.id = `${sheet.id}-title`;
    sheet.setAttribute('aria-labelledby', heading.id);
  }
  const closeButton = makeCloseButton(sheet.id, closeControl);
  content.prepend(closeButton);
  // the sheet gets Escape after the focused field, which may need the key to empty a search or restore its text
  sheet.addEventListener('keydown', (event) => isClosing(event) && closeByKey(event, sheet));

  let before: Element | null = null;
  let open = isOpen(sheet);
  new MutationObserver(() => {
    if (open === isOpen(sheet)) return;
    open = !open;
    toggled.tell({ sheet, open });
    if (open) {
      before = document.activeElement;
      raiseCover(sheet);
      (usable(content, fields)[0] ?? closeButton).focus();
    } else {
      lowerCover(sheet);
      if (before?.isConnected && !topSheet()) (before as HTMLElement).focus();
    }
  }).observe(sheet, { attributeFilter: ['class'] });
}

/** The data attributes give the button its text and icon, as in the page's HTML. */
function makeCloseButton(sheetId: string, closeControl: HTMLElement) {
  const button = document.createElement('button');
  button.type = 'button';
  button.className = 'ghost tiny-btn modal-close';
  Object.assign(button.dataset, { modalClose: sheetId, i18nTitle: 'close', icon: 'close', iconSize: '14' });
  button.onclick = () => closeControl.click();
  return button;
}

/** Handles the keys of sheets: Escape closes the top sheet, and Tab stays inside it. */
export function startSheets() {
  document.addEventListener(
    'keydown',
    (event) => {
      const sheet = topSheet();
      // dialogs and menus above the sheets handle their own keys
      if (!sheet || isUnderneath()) return;
      if (isClosing(event) && !event.composedPath().includes(sheet)) closeByKey(event, sheet);
      if (event.key === 'Tab') keepFocusWithin(event, sheet);
    },
    { capture: true },
  );
}

const isUnderneath = () => document.querySelector(`dialog:modal, ${FLOATING}:popover-open`) !== null;

const isClosing = (event: KeyboardEvent) =>
  event.key === 'Escape' && !event.defaultPrevented && !isComposing(event) && !isUnderneath();

function closeByKey(event: KeyboardEvent, sheet: HTMLElement) {
  event.preventDefault();
  event.stopImmediatePropagation();
  sheet.querySelector<HTMLElement>('[data-modal-close]')?.click();
}

function keepFocusWithin(event: KeyboardEvent, sheet: HTMLElement) {
  const all = usable(sheet, controls);
  const first = all[0];
  const last = all.at(-1);
  const focused = document.activeElement;
  let next: HTMLElement | undefined;
  if (!sheet.contains(focused) || (focused === last && !event.shiftKey)) next = first;
  else if (focused === first && event.shiftKey) next = last;
  if (!next) return;
  event.preventDefault();
  next.focus();
}

const isOpen = (sheet: Element) => !sheet.classList.contains('hidden');

const topSheet = () => [...document.querySelectorAll<HTMLElement>('.modal:not(.hidden)')].at(-1);

function usable(within: Element, selector: string) {
  return [...within.querySelectorAll<HTMLElement>(selector)].filter(
    (element) => !element.matches(':disabled') && element.checkVisibility({ visibilityProperty: true }),
  );
}
