import { fill, type Child } from '../../shared/h.ts';
import { scrollerOf } from '../../shared/long-list.ts';
import { answerTo, controlsUnderWay, markUnderWay } from '../../shared/under-way.ts';

/**
 * Redraws a part. What the owner is reading stays where it is, also when rows were added above. The focus stays on the
 * same control, found by its row, place or name, or else goes to `holder`. A control that was pressed stays busy until
 * its action has an answer.
 */
export function repaint(part: HTMLElement, make: () => Child, holder: HTMLElement = part) {
  const [before, focused] = [controlsIn(part), document.activeElement];
  const hadFocus = part.contains(focused);
  const row = rowOf(focused);
  const keepPlace = notePlace(part);
  const keepBusy = noteBusy(part);
  const keepCaret = noteCaret(focused);
  const children = make(); // after the lines above, since `make` may take nodes out of the part
  if (children && children === part.firstChild) return; // this node updates itself
  fill(part, children);
  keepPlace();
  keepBusy();
  if (!hadFocus || part.contains(document.activeElement)) return;
  const now = controlsIn(part);
  const inPlace =
    now.length === before.length ? now[before.findIndex((control) => control === focused)] : undefined;
  const named = now.filter((control) => nameOf(control) === nameOf(focused));
  const inRow = [inPlace, ...named].find((control) => control && row && rowOf(control) === row);
  const next = inRow ?? inPlace ?? named[0] ?? holder;
  next.focus({ preventScroll: true });
  keepCaret(next);
}

/** Notes the caret of the text field that the owner is typing in. The returned function sets it in the new field. */
function noteCaret(field: Element | null) {
  const isText = (node: unknown) => node instanceof HTMLInputElement || node instanceof HTMLTextAreaElement;
  if (!isText(field) || field.selectionStart === null) return () => {};
  const { value, selectionStart, selectionEnd } = field;
  return (next: Element) => {
    if (isText(next) && next.selectionStart !== null && next.value === value)
      next.setSelectionRange(selectionStart, selectionEnd);
  };
}

/**
 * Notes the pressed controls that wait for an answer. The returned function makes the new ones busy that have their name
 * and row, or the owner could press them again meanwhile.
 */
function noteBusy(part: HTMLElement) {
  const pressed = controlsUnderWay(part).map((control) => ({
    ...{ control, name: nameOf(control), row: rowOf(control) },
    answered: answerTo(control),
  }));
  return () => {
    for (const { control, name, row, answered } of pressed) {
      if (part.contains(control)) continue;
      const next = controlsIn(part).find((one) => nameOf(one) === name && rowOf(one) === row);
      if (!next || !answered) continue;
      const end = markUnderWay(next);
      next.ariaBusy = 'true';
      answered.addEventListener('abort', () => {
        end();
        next.ariaBusy = null;
      });
    }
  };
}

const nameOf = (control: Element | null) => control?.ariaLabel || control?.textContent;

const controlsIn = (part: HTMLElement) => [
  ...part.querySelectorAll<HTMLElement>('button, a, input, select, textarea'),
];

const ROWS = 'li, tr';

/** The ids that a row has as data attributes, or else its text. */
const keyOf = (row: HTMLElement) => Object.values(row.dataset).filter(Boolean).join(' ') || row.textContent;

function rowOf(control: Element | null) {
  const row = control?.closest<HTMLElement>(ROWS);
  return row && keyOf(row);
}

/** Notes the rows in view. The returned function scrolls until the first one that still exists is back in its place. */
function notePlace(part: HTMLElement) {
  // `scrollerOf` makes the browser lay out the page, which is slow while a screen is being built
  const scroller = part.querySelector(ROWS) && scrollerOf(part);
  if (!scroller?.scrollTop) return () => {};
  const sight = scroller.getBoundingClientRect();
  const inSight = [...rowsByKey(part)]
    .map(([key, row]) => ({ key, place: row.getBoundingClientRect() }))
    .filter(({ place }) => place.bottom > sight.top && place.top < sight.bottom);
  return () => {
    const rows = rowsByKey(part);
    const staying = inSight.find(({ key }) => rows.has(key));
    if (!staying) return;
    scroller.scrollTop += rows.get(staying.key)!.getBoundingClientRect().top - staying.place.top;
  };
}

/** The part's rows by their keys, without rows that share a key with another row. */
function rowsByKey(part: HTMLElement): Map<string, HTMLElement> {
  const rows = [...part.querySelectorAll<HTMLElement>(ROWS)].map((row) => [keyOf(row), row] as const);
  const firstOf = new Map(rows.toReversed());
  return new Map([...new Map(rows)].filter(([key, row]) => firstOf.get(key) === row));
}
