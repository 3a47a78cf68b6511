// The list above the text box, for "@", "/" and the composer's menus. The focus stays in the box, which passes on keys.
import { ignoreClicksBriefly } from '../../../../controls/ignored-clicks.ts';
import { ownDirection } from '../../../../controls/row-parts.ts';
import { iconEl } from '../../../../look/icons.ts';
import { $, el, textOf, type Words } from '../../../../shared/element.ts';
import { t, type WordKey } from '../../../../words/lookup.ts';
import { onPlace } from '../../../ground/place/index.ts';
import { box, editBox } from '../box.ts';

export interface PopItem {
  /** The heading of the row's group. Consecutive rows of one group share one heading. */
  group?: WordKey;
  icon?: string;
  label: Words;
  detail?: Words;
  /** A short text, drawn like a key of the keyboard. */
  hint?: string;
  /** The text that replaces what was typed to open the list. */
  insert?: string;
  /** True if the row is the current choice, which gets a check mark. */
  on?: boolean;
  /** Called after the list has closed, so `run` may open another list. */
  run?(): unknown;
}

interface Opening {
  /** The part of the box's text that the chosen row replaces. */
  replaces?: { start: number; end: number };
  /** The button whose `aria-expanded` follows the list. */
  opener?: HTMLElement;
}

interface OpenList extends Opening {
  kind: string;
  rows: PopItem[];
  active: number;
}

/** Replaces the rows of the list that `openList` opened. Does nothing once that list was closed or replaced. */
type Refill = (rows: PopItem[]) => void;

/** The open list. A list without rows stays open but is hidden, as rows may still arrive. */
let list: OpenList | undefined;
let popup: HTMLElement | undefined;

export function startPopupList() {
  box().addEventListener('blur', closeList);
  onPlace('left', closeList);
}

export const openListKind = () => list?.kind ?? '';
export const isListShown = () => Boolean(list?.rows.length);

export function openList(kind: string, rows: PopItem[], opening: Opening = {}): Refill {
  if (list?.opener) list.opener.ariaExpanded = 'false';
  if (opening.opener) opening.opener.ariaExpanded = 'true';
  const marked = opening.replaces ? -1 : rows.findIndex(({ on }) => on);
  const own = (list = { ...opening, kind, rows, active: Math.max(marked, 0) });
  paint();
  revealActive();
  return (next) => {
    if (list !== own) return;
    // keep the same row active: Enter must not choose another one because rows arrived
    const active = own.rows[own.active];
    const successor = next.findIndex((row) => active && identity(row) === identity(active));
    if (next.length !== own.rows.length && popup?.matches(':hover')) ignoreClicksBriefly(popup);
    Object.assign(own, { rows: next, active: Math.max(successor, 0) });
    paint();
  };
}

/** Opens the rows as a menu. If this menu is already open, closes it and returns nothing. */
export function toggleComposerMenu(kind: string, rows: PopItem[], opener?: HTMLElement): Refill | undefined {
  if (list?.kind === kind) return void closeList();
  box().focus();
  return openList(kind, rows, { opener });
}

export function closeList() {
  if (!list) return;
  if (list.opener) list.opener.ariaExpanded = 'false';
  list = undefined;
  paint();
}

/** Handles a key for the open list. True if the list used the key. */
export function handleListKey({ key, shiftKey }: KeyboardEvent): boolean {
  if (!list?.rows.length) return false;
  const count = list.rows.length;
  if (key === 'ArrowDown' || key === 'ArrowUp') {
    list.active = (list.active + (key === 'ArrowDown' ? 1 : count - 1)) % count;
    markActive();
    revealActive();
  } else if (key === 'Enter' || (key === 'Tab' && !shiftKey)) pick(list.active);
  else if (key === 'Escape') closeList();
  else return false;
  return true;
}

const identity = ({ group, label }: PopItem) => `${group} ${textOf(label)}`;

function pick(index: number) {
  const row = list?.rows[index];
  const replaces = list?.replaces;
  if (!row) return;
  closeList();
  if (replaces) {
    box().setRangeText(row.insert ?? '', replaces.start, replaces.end, 'end');
    editBox({});
  }
  void row.run?.();
}

function paint() {
  const rows = list?.rows ?? [];
  box().ariaExpanded = String(rows.length > 0);
  if (!rows.length && !popup) return;
  popup ??= makePopup();
  popup.replaceChildren(
    ...rows.flatMap((row, index) => {
      const { group } = row;
      const opensGroup = group && group !== rows[index - 1]?.group;
      return [...(opensGroup ? [el('div', 'composer-pop-group', () => t(group))] : []), drawRow(row, index)];
    }),
  );
  if (list) popup.dataset.kind = list.kind;
  popup.togglePopover(rows.length > 0);
  markActive();
}

function makePopup() {
  const made = el('div', 'composer-pop');
  Object.assign(made, { id: 'composer-pop', role: 'listbox', popover: 'manual', tabIndex: -1 });
  made.onmousedown = (event) => event.preventDefault();
  box().setAttribute('aria-controls', made.id);
  return $('composer').appendChild(made);
}

function drawRow({ icon, label, detail, hint, on }: PopItem, index: number) {
  const row = el('div', on ? 'composer-pop-item on' : 'composer-pop-item');
  Object.assign(row, { id: `composer-pop-${index}`, role: 'option', ariaCurrent: on ? 'true' : null });
  if (icon) row.append(iconEl(icon, 15));
  const words = row.appendChild(el('span', 'meta'));
  words.append(ownDirection('name', label));
  if (detail) words.append(ownDirection('sub', detail));
  if (on) row.appendChild(iconEl('check', 14)).classList.add('composer-pop-check');
  if (hint) row.appendChild(el('kbd', '', hint)).dir = 'ltr';
  // chooses on mouse down: new rows could replace this one before the mouse button is released
  row.onmousedown = ({ button }) => button === 0 && pick(index);
  return row;
}

function markActive() {
  const rows = [...(popup?.querySelectorAll('.composer-pop-item') ?? [])];
  const active = list && rows[list.active];
  for (const row of rows) {
    row.classList.toggle('active', row === active);
    row.ariaSelected = String(row === active);
  }
  box().ariaActiveDescendantElement = active ?? null;
}

const revealActive = () => popup?.querySelector('.active')?.scrollIntoView({ block: 'nearest' });
