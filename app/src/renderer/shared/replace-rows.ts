/**
 * Like `replaceChildren`, for a list that the owner may be using. Rows that look the same stay, so that a click in
 * progress isn't lost. A changed row passes its focus to the new one. Rows are recognised by the data attribute `key`.
 * Since old rows stay, their event handlers may use nothing but this key.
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

/**
 * Whether two rows look the same, apart from what rows get after they are drawn: the size of their list
 * (`long-list.ts`) and accessible names for their buttons (`named-rows.ts`).
 */
function looksLike(old: Element, row: HTMLElement) {
  row.ariaSetSize = old.ariaSetSize;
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
 * Call it before a list is redrawn, and the returned function afterwards. A lost focus goes to the element with the
 * same data attribute `key`, or to the one now in its place.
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

/** Marks the row whose data attribute `key` equals `openId`, and unmarks all others. */
export function markOpenRow(rows: Iterable<HTMLElement>, key: string, openId: string) {
  for (const row of rows) {
    const isOpen = row.dataset[key] === openId;
    row.classList.toggle('active', isOpen);
    row.ariaCurrent = isOpen ? 'true' : null;
  }
}
