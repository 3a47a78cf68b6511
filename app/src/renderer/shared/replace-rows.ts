/**
 * Like `replaceChildren`, for a list that is drawn again while the owner may be using it. A row that looks the same
 * stays, with the press or the pointer on it; one that changed hands the focus to its successor. Rows are told apart by
 * the data attribute `key`, and their handlers may rely on nothing else.
 */
export function replaceRows(list: HTMLElement, rows: HTMLElement[], key: string) {
  const keyOf = (row: Element) => (row as HTMLElement).dataset[key] ?? row.classList[0];
  const drawn = new Map([...list.children].map((row) => [keyOf(row), row]));
  const { activeElement } = document;
  const focused = [...list.children].find((row) => row.contains(activeElement));
  const next = rows.map((row) => {
    const old = drawn.get(keyOf(row));
    drawn.delete(keyOf(row));
    return old && old !== row && looksLike(old, row) ? old : row;
  });

  const staying = new Set(next);
  for (const row of [...list.children]) if (!staying.has(row)) row.remove();
  let cursor = list.firstElementChild;
  for (const row of next) {
    if (row === cursor) cursor = row.nextElementSibling;
    else list.insertBefore(row, cursor);
  }

  if (!focused || list.contains(document.activeElement)) return;
  // a row that was only moved has lost the focus too
  const successor = staying.has(focused) ? activeElement : next.find((row) => keyOf(row) === keyOf(focused));
  (successor as HTMLElement | undefined)?.focus({ preventScroll: true });
}

const NAMED = '[aria-labelledby=""]';

/** What a screen reader is told of a row's buttons is added once they stand there, and makes no other row of it. */
function looksLike(old: Element, row: HTMLElement) {
  const named = [...old.querySelectorAll(NAMED)].map((part) => [part, part.ariaLabelledByElements] as const);
  if (!named.length) return old.isEqualNode(row);
  const plain = row.querySelector(NAMED) ? (row.cloneNode(true) as HTMLElement) : row;
  if (plain !== row)
    for (const part of plain.querySelectorAll(NAMED)) part.removeAttribute('aria-labelledby');
  for (const [part] of named) part.removeAttribute('aria-labelledby');
  const isSame = old.isEqualNode(plain);
  if (isSame) for (const [part, names] of named) part.ariaLabelledByElements = names;
  return isSame;
}

/**
 * Call it before a list is drawn, and its answer afterwards. A focus that was lost goes to the stop with the same data
 * attribute `key`, or else to the one that took its place.
 */
export function noteFocus(list: HTMLElement, stops: string, key: string): () => void {
  const { activeElement } = document;
  if (!activeElement || !list.contains(activeElement)) return () => {};
  const all = () => [...list.querySelectorAll<HTMLElement>(stops)].filter((stop) => stop.checkVisibility());
  const before = all();
  const at = before.findIndex((stop) => stop.contains(activeElement));
  const id = before[at]?.dataset[key];
  return () => {
    if (list.contains(document.activeElement)) return;
    const now = all();
    (now.find(({ dataset }) => id && dataset[key] === id) ?? now[Math.max(0, at)] ?? now.at(-1))?.focus();
  };
}

/** Marks the row whose data attribute `key` names what is open, and no other. */
export function markOpenRow(rows: Iterable<HTMLElement>, key: string, openId: string) {
  for (const row of rows) {
    const isOpen = row.dataset[key] === openId;
    row.classList.toggle('active', isOpen);
    row.ariaCurrent = isOpen ? 'true' : null;
  }
}
