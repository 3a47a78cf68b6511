// A list says "Delete" again and again. Who sees it finds of what beside the button; who hears it is told in the button's
// name, behind its own words: "Delete Lunch menu". Every row has this by itself, from how it begins. `data-row-name` marks
// what names one that begins otherwise, and `data-named-row` a row that is no item of a list.

const ROW = 'li, tbody tr, article, [role=listitem], .fail-note, .old-note, [data-named-row]';
const BUTTON = 'button, select, a[href], [role=button], [role=switch]';
const OWN_WORDS = ':is([dir=auto], .web-ltr):not(input, textarea, select), bdi';
/** How rows begin, the surest first. */
const BEGINNINGS = [
  ':is(h2, h3, h4, legend)',
  ':is(.panel-row-title, .web-row-title)',
  OWN_WORDS,
  ':is(td, th)',
  ':is(strong, b, p, span):not(:is(button, a, label) *)',
];
const LONGEST = 280;
const SLICE_MS = 4;

/** Where something was drawn, and what. A reply that streams in brings both with every frame, so they only wait here. */
const changed = new Set<Node>();
const drawn = new Set<Node>();
const due = new Set<HTMLElement>();
/** What each button was named by from here. A better beginning may have come since, or the button have gone to another row. */
const given = new WeakMap<HTMLElement, readonly Element[]>();
let isAsked = false;

export function startRowNames() {
  new MutationObserver((changes) => {
    for (const { target, addedNodes } of changes) {
      changed.add(target);
      for (const node of addedNodes) drawn.add(node);
    }
    nameWhenIdle();
  }).observe(document.body, { childList: true, subtree: true });
}

function nameWhenIdle() {
  if (isAsked) return;
  isAsked = true;
  requestIdleCallback(nameRows, { timeout: 200 });
}

function nameRows() {
  isAsked = false;
  for (const place of changed) if (place.isConnected) noteRow((place as Element).closest<HTMLElement>(ROW));
  for (const node of drawn)
    if (node.isConnected && node instanceof HTMLElement) rowsIn(node).forEach(noteRow);
  changed.clear();
  drawn.clear();
  const end = performance.now() + SLICE_MS;
  for (const row of due) {
    due.delete(row);
    if (row.isConnected) nameButtons(row);
    if (due.size && performance.now() > end) return nameWhenIdle();
  }
}

const noteRow = (row: HTMLElement | null) => row && due.add(row);

const rowsIn = (node: HTMLElement) => [
  ...(node.matches(ROW) ? [node] : []),
  ...node.querySelectorAll<HTMLElement>(ROW),
];

function nameButtons(row: HTMLElement) {
  const own = (selector: string) =>
    [...row.querySelectorAll<HTMLElement>(selector)].filter(
      (part) => part.parentElement!.closest(ROW) === row,
    );
  const buttons = own(BUTTON);
  if (!buttons.length) return;
  const names = namesOf(row, own);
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

function namesOf(row: HTMLElement, own: (selector: string) => HTMLElement[]): readonly Element[] {
  // a field names its row with whatever the owner writes there
  const marked = own('[data-row-name]').filter((part) => part.localName === 'input' || hasWords(part));
  if (marked.length) return marked;
  if (row.ariaLabel) return [row];
  if (row.ariaLabelledByElements?.length) return row.ariaLabelledByElements;
  for (const selector of BEGINNINGS) {
    const beginning = own(selector).find(hasWords);
    // "Lunch menu", without the "Published" behind it
    if (beginning) return [[...beginning.querySelectorAll(OWN_WORDS)].find(hasWords) ?? beginning];
  }
  return [];
}

function isSaid(name: Element, row: Element, button: HTMLElement) {
  const words = wordsOf(name);
  const said = wordsOf(button.closest('label') ?? button) || button.title;
  return (words && said.includes(words)) || (name !== row && name.contains(button));
}

const wordsOf = (part: Element) =>
  (part instanceof HTMLInputElement ? part.value : (part.ariaLabel ?? part.textContent)).trim();

function hasWords(part: Element) {
  const { length } = wordsOf(part);
  return length > 0 && length <= LONGEST;
}
