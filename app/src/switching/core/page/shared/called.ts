// Decides whether a field's value or an element's text is a secret, by its names, label, column and row.
import { isSecretMark, isSecretName } from '../../secret-names.ts';
import { deepClosest } from './deep.ts';
import { idOf, textsOf } from './plain.ts';
import { norm, rendered } from './text.ts';

const MOST_LABEL = 80;
/** Also attributes with the column's name, which lists show in narrow windows. */
const SAYS_WHAT =
  /^(?:name|placeholder|aria-label|headers|data-(?:[a-z]+-)?(?:col(?:umn)?(?:-?name)?|field|name|label|title|th))$/;

/** The name of a setting, such as "smtp_pass". */
const SETTING = /^\s*\w+(?:[_.[\]-]+\w+)+\]?\s*$/;

/** The heading of the column that contains the element, if it is in a list. */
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

/** Only texts that are certainly a label, because entries of a menu are also side by side. */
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

/**
 * For an element with a text of its own. If it is the only content of the elements around it, their names count too.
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
