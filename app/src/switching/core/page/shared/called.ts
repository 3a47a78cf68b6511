// What a page calls the value of a field or the text of an element: by its own names, its label, its column and its row.
import { isSecretMark, isSecretName } from '../../secret-names.ts';
import { deepClosest } from './deep.ts';
import { idOf, textsOf } from './plain.ts';
import { norm, rendered } from './text.ts';

const MOST_LABEL = 80;
/** Also where a list tells its columns to narrow windows. */
const SAYS_WHAT =
  /^(?:name|placeholder|aria-label|headers|data-(?:[a-z]+-)?(?:col(?:umn)?(?:-?name)?|field|name|label|title|th))$/;

/** Such as "smtp_pass" in a list of what is set. */
const SETTING = /^\s*\w+(?:[_.[\]-]+\w+)+\]?\s*$/;

/** What heads the column in which it stands, if it stands in a list. */
export function columnOf(element: Element): Element | undefined {
  const cell = element.closest('td, [role=gridcell], [role=cell]');
  if (cell instanceof HTMLTableCellElement) return cell.closest('table')?.rows[0]?.cells[cell.cellIndex];
  const place = [...(cell?.parentElement?.children ?? [])].indexOf(cell!);
  return cell?.closest('[role$=grid], [role=table]')?.querySelectorAll('[role=columnheader]')[place];
}

const isCalledSecret = (element: Element) =>
  [idOf(element), ...element.classList].some(isSecretMark) ||
  saysSecret(
    element.getAttributeNames().flatMap((name) => (SAYS_WHAT.test(name) ? element.getAttribute(name)! : [])),
  );

/** Only what is surely a label: entries of a menu stand side by side too. */
function labelBefore(element: Element): string {
  const cell = element.closest('td, dd');
  const row = cell?.parentElement;
  const before = (cell ?? element).previousElementSibling;
  const isPair = row?.childElementCount === 2 || before?.matches('th, dt');
  if (cell && before && (isPair || SETTING.test(rendered(before)))) return rendered(before);
  const text = element.previousSibling;
  const isSmall = before !== null && before.childElementCount < 3;
  const said = text instanceof Text && text.data.trim() ? text.data : isSmall ? rendered(before) : '';
  return /[:：]\s*$/.test(said) || before?.matches('label') ? said : '';
}

const saysSecret = (texts: string[]) =>
  texts.some((text) => norm(text).length <= MOST_LABEL && isSecretName(text));

const columns = new Map<Element, boolean>();

function isInSecretColumn(element: Element): boolean {
  const column = columnOf(element);
  if (!column?.matches('th, thead td, [role=columnheader]') || column.contains(element)) return false;
  if (!columns.has(column)) columns.set(column, saysSecret([rendered(column)]));
  return columns.get(column)!;
}

export function isSecretField(field: HTMLElement): boolean {
  const { labels } = field as HTMLInputElement;
  return (
    isCalledSecret(field) ||
    saysSecret([...(labels ?? [])].map(rendered)) ||
    saysSecret([labelBefore(field)]) ||
    isInSecretColumn(field)
  );
}

const NAMING = 'a, button, label, th, dt, h1, h2, h3, h4, h5, h6, legend, summary, option, [role=button]';

/** For an element with a text of its own. Where it stands alone in others, these speak for it too. */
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
