// A list says "Approve" again and again. Who sees it finds of whom beside the button; who hears it is told in the button's
// name: "Approve Dana Levi". A list wishes it by `data-row-names`. Where a row doesn't begin with its name, `data-row-name`
// marks what names it.

const ROW = '[data-row-names] :is(li, tbody tr, article, [role=listitem])';
const BUTTON = 'button, [role=button], [role=switch]';
const MARKED = '[data-row-name]';
/** How other rows begin, the surest first. */
const BEGINNINGS = [
  'h2, h3, h4',
  '.panel-row-title, .web-row-title',
  '[dir=auto]:not(input, textarea, select), bdi',
  'td, th',
];
const LONGEST = 280;
const SOON_MS = 100;

const due = new Set<Element>();

export function startRowNames() {
  new MutationObserver((changes) => {
    for (const { target, addedNodes } of changes) {
      const row = (target as Element).closest(ROW);
      if (row) note(row);
      else for (const node of addedNodes) if (node instanceof Element) rowsIn(node).forEach(note);
    }
  }).observe(document.body, { childList: true, subtree: true });
}

const rowsIn = (node: Element) => (node.matches(ROW) ? [node] : [...node.querySelectorAll(ROW)]);

function note(row: Element) {
  if (!due.size) setTimeout(nameAll, SOON_MS);
  due.add(row);
}

function nameAll() {
  for (const row of due) if (row.isConnected) nameButtons(row);
  due.clear();
}

function nameButtons(row: Element) {
  const own = <Found extends Element>(selector: string) =>
    [...row.querySelectorAll<Found>(selector)].filter((part) => part.parentElement?.closest(ROW) === row);
  const buttons = own<HTMLElement>(BUTTON);
  if (!buttons.length) return;
  const marked = own<HTMLElement>(MARKED).filter(hasWords);
  const beginnings = BEGINNINGS.flatMap((selector) => own<HTMLElement>(selector)).filter(hasWords);
  const names = marked.length ? marked : beginnings.slice(0, 1);
  for (const button of buttons) {
    const isNamed = button.ariaLabelledByElements?.some((part) => part !== button && part.isConnected);
    const said = button.ariaLabel ?? wordsOf(button);
    const isSaid = (name: HTMLElement) =>
      said.includes(wordsOf(name)) ||
      name.contains(button) ||
      button.ariaDescribedByElements?.some((part) => part.contains(name));
    const unsaid = names.filter((name) => !isSaid(name));
    if (!isNamed && unsaid.length) button.ariaLabelledByElements = [button, ...unsaid];
  }
}

const wordsOf = (part: HTMLElement) => part.textContent.trim();

function hasWords(part: HTMLElement) {
  const { length } = wordsOf(part);
  return length > 0 && length <= LONGEST;
}
