// Decides whether the value of a field or the text of an element is a secret, by its names, label, column and row.
import { areNamedSecret, isMadeUp } from '../../named-values.ts';
import { isSecretMark, isSecretName, SAYS, SAYS_BEHIND } from '../../secret-names.ts';
import { fieldLabel } from '../record/field-label.ts';
import { deepClosest } from './deep.ts';
import { idOf, textsOf } from './plain.ts';
import { norm, rendered } from './text.ts';

const MOST_LABEL = 80;
/** Attributes that say what an element contains. Some lists also put the column's name there. */
const SAYS_WHAT =
  /^(?:name|placeholder|aria-label|headers|data-(?:[a-z]+-)?(?:col(?:umn)?(?:-?name)?|field|name|label|title|th))$/;

/** A text that is the name of a setting, such as "smtp_pass" or "{$SMTP.PASS}". */
const SETTING = /^\s*[{$%]*\w+(?:[_.[\]-]+\w+)+[\]}%]*\s*$/;

/** The end of a text before a value in its own element, as in "The password is <b>5ecre7</b>". */
const SAID = new RegExp(String.raw`${SAYS}\s*$`, 'iu');
const SAID_BEHIND = new RegExp(String.raw`^\s*${SAYS_BEHIND}`, 'iu');

const MOST_HEAD_ROWS = 4;

/** Whether a cell looks like a heading. In old applications headings are ordinary cells, only bold or coloured. */
const isDrawnHeading = (cell: HTMLTableCellElement) =>
  /head|title/i.test(`${cell.className} ${cell.parentElement!.className}`) ||
  (cell.getAttribute('bgcolor') ?? cell.parentElement!.getAttribute('bgcolor')) !== null ||
  parseInt(getComputedStyle(cell.firstElementChild ?? cell).fontWeight) >= 600;

const headings = new Map<HTMLTableElement, HTMLTableCellElement[]>();

/** The lowest heading of each column. A list may have several rows of headings. */
function headingsOf(table: HTMLTableElement): HTMLTableCellElement[] {
  const known = headings.get(table);
  if (known) return known;
  const found: HTMLTableCellElement[] = [];
  /** For each column, how many of the next rows are covered by a heading that spans several rows. */
  const taken: number[] = [];
  for (const [at, row] of [...table.rows].slice(0, MOST_HEAD_ROWS).entries()) {
    const cells = [...row.cells];
    const isHead =
      row.parentElement!.tagName === 'THEAD' || cells.every((cell) => cell.matches('th:not([scope=row])'));
    const isDrawn = !isHead && at === 0 && cells.length > 1 && cells.every(isDrawnHeading);
    if (!isHead && !isDrawn) break;
    let place = 0;
    const skipTaken = () => {
      while (taken[place]) taken[place++]!--;
    };
    for (const cell of cells) {
      skipTaken();
      for (let left = cell.colSpan; left > 0; left--) {
        found[place] = cell;
        taken[place++] = cell.rowSpan - 1;
      }
    }
    skipTaken();
  }
  // in a table of two columns, the first may hold the labels of the second's values: its top cell is a label, no heading
  if (found.length === 2 && found[0]!.tagName === 'TD' && !found[0]!.closest('thead')) delete found[0];
  headings.set(table, found);
  return found;
}

function placeOf(cell: HTMLTableCellElement): number {
  const before = [...cell.parentElement!.children].slice(0, cell.cellIndex) as HTMLTableCellElement[];
  return before.reduce((place, { colSpan }) => place + colSpan, 0);
}

const gridHeadings = new Map<Element, NodeListOf<Element>>();

function headingsOfGrid(grid: Element): NodeListOf<Element> {
  const found = gridHeadings.get(grid) ?? grid.querySelectorAll('[role=columnheader]');
  gridHeadings.set(grid, found);
  return found;
}

/** The heading of the column that contains the element. Undefined if the element isn't in a list. */
export function columnOf(element: Element): Element | undefined {
  const cell = element.closest('td, [role=gridcell], [role=cell]');
  if (cell instanceof HTMLTableCellElement) {
    const table = cell.closest('table');
    return table ? (headingsOf(table)[placeOf(cell)] ?? table.rows[0]?.cells[cell.cellIndex]) : undefined;
  }
  const place = [...(cell?.parentElement?.children ?? [])].indexOf(cell!);
  const grid = cell?.closest('[role$=grid], [role=table]');
  return grid ? headingsOfGrid(grid)[place] : undefined;
}

const isCalledSecret = (element: Element) =>
  [idOf(element), ...element.classList].some(isSecretMark) ||
  saysSecret(
    element.getAttributeNames().flatMap((name) => (SAYS_WHAT.test(name) ? element.getAttribute(name)! : [])),
  );

const isLabel = (cell: Element) => /^[^\d@]{2,40}$/.test(norm(rendered(cell)));

const pairs = new Map<Element, boolean>();

/** Whether the cells of a row are labels and values in turn, as in forms of old applications. */
function isOfPairs(row: Element): boolean {
  const known = pairs.get(row);
  if (known !== undefined) return known;
  const cells = [...row.children];
  // `getElementsByTagName` is fast even in a long table, since the browser remembers its result for all rows
  const isAlone = cells.length === 2 || !row.closest('table')?.getElementsByTagName('th').length;
  const isIt = cells.length % 2 === 0 && isAlone && cells.every((cell, at) => at % 2 === 1 || isLabel(cell));
  pairs.set(row, isIt);
  return isIt;
}

/**
 * The label right before an element. The text there counts only if it surely is a label, since it may also be another
 * entry of the same menu.
 */
function labelBefore(element: Element): string {
  const cell = element.closest('td, dd');
  const row = cell?.parentElement;
  const before = (cell ?? element).previousElementSibling;
  const isPair =
    row?.childElementCount === 2 ||
    before?.matches('th, dt') ||
    (row?.matches('tr') && [...row.children].indexOf(cell!) % 2 === 1 && isOfPairs(row));
  if (cell && before && (isPair || SETTING.test(rendered(before)))) return rendered(before);
  const text = element.previousSibling;
  const isSmall = before !== null && before.childElementCount < 3;
  const said = text instanceof Text && text.data.trim() ? text.data : isSmall ? rendered(before) : '';
  const isOnlyOther = element.parentElement?.childElementCount === 2 && !element.matches('li, td');
  const isSaid = SAID.test(said) || SAID_BEHIND.test(element.nextSibling?.nodeValue ?? '');
  const isValue = (isOnlyOther || isSaid) && isMadeUp(norm(rendered(element)));
  if (/[:：]\s*$/.test(said) || before?.matches('label')) return said;
  // a sentence may be long, but only its end is about the value
  return isValue ? norm(said).slice(-MOST_LABEL) : '';
}

/** The text right before a field, as in "Password <input>", or the title of a group with only this field. */
function textBefore(field: Element): string {
  for (let at = field.previousSibling; at; at = at.previousSibling) {
    const isText =
      at instanceof Text || (at instanceof Element && at.matches('b, strong, font, i, em, span'));
    if (isText && norm(at.textContent)) return at.textContent!;
    if (!isText && at instanceof Element && !at.matches('br')) break;
  }
  const around = field.closest('fieldset');
  return around?.querySelectorAll('input, select, textarea').length === 1
    ? rendered(around.querySelector('legend'))
    : '';
}

/** Whether the text follows a label that names a secret, as in "<b>Password:</b> 5ecre7". */
export function isBehindSecretLabel({ previousSibling: label, data }: Text): boolean {
  if (!(label instanceof Element) || !label.matches('b, strong, span, label, font, i, em, u')) return false;
  return /[:：]\s*$/.test(rendered(label) + /^\s*[:：]?/.exec(data)![0]) && saysSecret([rendered(label)]);
}

const saysSecret = (texts: string[]) =>
  texts.some((text) => norm(text).length <= MOST_LABEL && isSecretName(text));

const columns = new Map<Element, boolean>();

/** Makes the next search read all headings and labels again. Needed if the page has changed since the last search. */
export const forgetLabels = () => {
  for (const known of [headings, gridHeadings, pairs, columns]) known.clear();
};

function isInSecretColumn(element: Element): boolean {
  const column = columnOf(element);
  const isHeading =
    column?.matches('th, thead td, [role=columnheader]') ||
    headings.get(column?.closest('table') as HTMLTableElement)?.includes(column as HTMLTableCellElement);
  if (!column || !isHeading || column.contains(element)) return false;
  if (!columns.has(column)) columns.set(column, saysSecret([rendered(column)]));
  return columns.get(column)!;
}

const ENTRIES =
  'textarea, select, input:is(:not([type]), [type=text], [type=search], [type=password], [type=email], [type=url])';
const MOST_IN_ROW = 12;

/** Whether another field of the row says that this one has a secret, as "SMTP_PASS" beside "5ecre7" does. */
function isNamedBeside(field: HTMLElement): boolean {
  for (let at = field.parentElement; at && at.childElementCount <= MOST_IN_ROW; at = at.parentElement) {
    const row = [...at.querySelectorAll<HTMLInputElement>(ENTRIES)];
    if (row.length < 2) continue;
    // the name may have the row's number, as in "variables[1][value]"
    const fields = row.map(({ name, value }) => ({ key: /\w*(?=\]?$)/.exec(name)![0], value }));
    const areSecret = areNamedSecret(fields, { isForeign: true, isRow: true, isPair: row.length === 2 });
    return row.length <= MOST_IN_ROW && areSecret[row.indexOf(field as HTMLInputElement)] === true;
  }
  return false;
}

export function isSecretField(field: HTMLElement): boolean {
  const { labels, type } = field as HTMLInputElement;
  return (
    isCalledSecret(field) ||
    saysSecret([...(labels ?? [])].map(rendered)) ||
    // a hidden field has no label of its own, only those of other fields around it
    saysSecret([type === 'hidden' ? '' : fieldLabel(field), labelBefore(field), textBefore(field)]) ||
    isInSecretColumn(field) ||
    isNamedBeside(field)
  );
}

const NAMING = 'a, button, label, th, dt, h1, h2, h3, h4, h5, h6, legend, summary, option, [role=button]';

/**
 * Whether an element's text is a secret, by its name, its label or its column. The names and labels of the elements
 * around it count too, as long as these contain nothing else.
 */
export function isSecretText(element: Element): boolean {
  if (deepClosest(element, NAMING)) return false;
  for (let at: Element | null = element, steps = 0; at && steps < 4; at = at.parentElement, steps++) {
    if (isCalledSecret(at) || saysSecret([labelBefore(at)])) return true;
    const parent: Element | null = at.parentElement;
    const isAlone: boolean =
      parent !== null && parent.childElementCount === 1 && textsOf(parent).every(({ data }) => !data.trim());
    if (!isAlone || at.matches('td, dd')) break;
  }
  return isInSecretColumn(element);
}
