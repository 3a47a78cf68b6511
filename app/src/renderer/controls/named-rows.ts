// A list says "Delete" again and again. Who sees it finds of what beside the button; who hears it is told in the button's
// name, behind its own words: "Delete Lunch menu". A row says where it is built what it is about: `data-row-name` marks the
// part that names it, else it has a name of its own. `data-named-row` is a row that is no item of a list. A failure says what
// its "Try again" is about.
import { inSlices } from '../shared/when-idle.ts';

const FAILURE = ':is(.fail-note, .old-note)';
const ROW = `li, tbody tr, article, [role=listitem], [data-named-row], ${FAILURE}`;
const MARK = `[data-row-name], ${FAILURE} [role=alert]`;
const BUTTON = 'button, select, a[href], [role=button], [role=switch]';
/** A whole letter names no button. */
const LONGEST = 280;

/** Where something was drawn, and what. A reply that streams in brings both with every frame, so they only wait here. */
const changed = new Set<Node>();
const drawn = new Set<Node>();
const due = new Set<HTMLElement>();
/** What each button was named by from here. The row may be called otherwise since, or the button have gone to another. */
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

/** What the row around this part is called, if it stands in one. */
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
    if (present.some((part) => !given.get(button)?.includes(part))) continue; // named by its own list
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

/** What stands in the row itself, and in no row inside it. */
const ownParts = (row: Element, selector: string) =>
  [...row.querySelectorAll<HTMLElement>(selector)].filter((part) => part.parentElement!.closest(ROW) === row);

/** A field names its row with whatever the owner writes there, also when that is nothing yet. */
function isName(part: Element) {
  const { length } = wordsOf(part);
  return isField(part) || (length > 0 && length <= LONGEST);
}

const wordsOf = (part: Element) => (isField(part) ? part.value : (part.ariaLabel ?? part.textContent)).trim();

const isField = (part: Element) => part instanceof HTMLInputElement || part instanceof HTMLTextAreaElement;

/** "Pause Lunch menu" and the button that opens it by its name need no second one. */
function isSaid(name: Element, row: Element, button: HTMLElement) {
  const words = wordsOf(name);
  const said = wordsOf(button.closest('label') ?? button) || button.title;
  return (words && said.includes(words)) || (name !== row && name.contains(button));
}
