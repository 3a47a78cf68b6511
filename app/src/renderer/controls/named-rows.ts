// Names the buttons in lists for screen readers: "Delete" in the row "Lunch menu" is read as "Delete Lunch menu".
// `data-row-name` marks the part that names the row; without such a part the row's accessible name is used.
// `data-named-row` marks a row that isn't a list item. The "Try again" button of an error gets the error's text.
import { inSlices } from '../shared/when-idle.ts';

const FAILURE = ':is(.fail-note, .old-note)';
const ROW = `li, tbody tr, article, [role=listitem], [data-named-row], ${FAILURE}`;
const MARK = `[data-row-name], ${FAILURE} [role=alert]`;
const BUTTON = 'button, select, a[href], [role=button], [role=switch]';
/** The most characters of a name. A longer text, such as a whole email, names no button. */
const LONGEST = 280;

/**
 * Elements whose content has changed (`changed`), and added nodes (`drawn`). They are handled later, because a
 * streaming reply changes the page with every frame.
 */
const changed = new Set<Node>();
const drawn = new Set<Node>();
const due = new Set<HTMLElement>();
/** The elements whose text was added to each button's name. Outdated once a row is renamed or a button moved. */
const given = new WeakMap<HTMLElement, readonly Element[]>();

export function startRowNames() {
  new MutationObserver((changes) => {
    for (const { target, addedNodes } of changes) {
      changed.add(target);
      for (const node of addedNodes) drawn.add(node);
    }
    nameWhenIdle();
  }).observe(document.body, { childList: true, subtree: true });
}

/** The name of the row around this element; empty outside of rows. */
export function rowNameAt(part: Element | null): string {
  const row = part?.closest(ROW);
  return row ? namesOf(row).map(wordsOf).join(' ') : '';
}

const nameWhenIdle = inSlices((hasTime) => {
  for (const place of changed) if (place.isConnected) noteRow((place as Element).closest<HTMLElement>(ROW));
  for (const node of drawn)
    if (node.isConnected && node instanceof HTMLElement) rowsIn(node).forEach(noteRow);
  changed.clear();
  drawn.clear();
  for (const row of due) {
    due.delete(row);
    if (row.isConnected) nameButtons(row);
    if (!hasTime()) break;
  }
  return due.size > 0;
});

const noteRow = (row: HTMLElement | null) => row && due.add(row);

const rowsIn = (node: HTMLElement) => [
  ...(node.matches(ROW) ? [node] : []),
  ...node.querySelectorAll<HTMLElement>(ROW),
];

function nameButtons(row: HTMLElement) {
  const buttons = ownParts(row, BUTTON);
  if (!buttons.length) return;
  const names = namesOf(row);
  for (const button of buttons) {
    const present =
      button.ariaLabelledByElements?.filter((part) => part !== button && part.isConnected) ?? [];
    if (present.some((part) => !given.get(button)?.includes(part))) continue; // the view has named this button itself
    const unsaid = names.filter((name) => !isSaid(name, row, button));
    if (unsaid.length === present.length && unsaid.every((name) => present.includes(name))) continue;
    button.ariaLabelledByElements = unsaid.length ? [button, ...unsaid] : null;
    given.set(button, unsaid);
  }
}

function namesOf(row: Element): readonly Element[] {
  const marked = ownParts(row, MARK).filter((part) => !part.querySelector(MARK) && isName(part));
  if (marked.length) return marked;
  return row.ariaLabel ? [row] : (row.ariaLabelledByElements ?? []);
}

/** The matching elements of a row, without those of rows inside it. */
const ownParts = (row: Element, selector: string) =>
  [...row.querySelectorAll<HTMLElement>(selector)].filter((part) => part.parentElement!.closest(ROW) === row);

/** Whether the part can name its row. A field always can, even while it is empty. */
function isName(part: Element) {
  const { length } = wordsOf(part);
  return isField(part) || (length > 0 && length <= LONGEST);
}

const wordsOf = (part: Element) => (isField(part) ? part.value : (part.ariaLabel ?? part.textContent)).trim();

const isField = (part: Element) => part instanceof HTMLInputElement || part instanceof HTMLTextAreaElement;

/** Whether the button already says the name, as in "Pause Lunch menu", or is the row's title. */
function isSaid(name: Element, row: Element, button: HTMLElement) {
  const words = wordsOf(name);
  const said = wordsOf(button.closest('label') ?? button) || button.title;
  return (words && said.includes(words)) || (name !== row && name.contains(button));
}
