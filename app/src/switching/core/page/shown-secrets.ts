// Keys that a page shows in the open: long random values that it calls a key, a token or a secret.
import { isRandom } from '../secrets.ts';
import { deepQ, rootOf } from './shared/deep.ts';
import { textsOf } from './shared/plain.ts';
import { visible } from './shared/sight.ts';
import { rendered } from './shared/text.ts';

const VALUE = /[\w+/=.~-]{16,}/g;
const SAYS_SECRET =
  /(?:^|[^a-z])(?:api|auth|access)?[ _-]?(?:key|token|secret|password)s?(?![a-z])|מפתח(?!ים|ת)|טוקן|(?<![ימ])סוד|סיסמ/i;
/** To look at what stands around a value takes its time. All further ones are hidden without it. */
const MOST_JUDGED = 3000;
const MOST_LABEL = 200;

/** What a button copies, while the page shows dots. */
const COPIED = /clip|copy|value|text/i;

/** Of an address, only from its random part on: what stands before that leads to other pages too. */
const randomIn = (text: string) =>
  [...text.matchAll(VALUE)].flatMap(({ 0: whole, index }) => {
    const parts = whole.split('/');
    const first = parts.findIndex(isRandom);
    const value = parts.slice(first).join('/');
    return first < 0 || value.length < 12 ? [] : { value, index: index + whole.length - value.length };
  });

/** What heads the column in which it stands, if it stands in a list. */
function columnOf(element: Element): Element | undefined {
  const cell = element.closest('td, [role=gridcell], [role=cell]');
  if (cell instanceof HTMLTableCellElement) return cell.closest('table')?.rows[0]?.cells[cell.cellIndex];
  const place = [...(cell?.parentElement?.children ?? [])].indexOf(cell!);
  return cell?.closest('[role$=grid], [role=table]')?.querySelectorAll('[role=columnheader]')[place];
}

/** What stands close by, and in a list what heads the column. */
function isCalledSecret(element: Element, value: string, headings: Element[]): boolean {
  const column = columnOf(element);
  if (column && !column.contains(element) && SAYS_SECRET.test(rendered(column))) return true;
  if (element.matches('input, textarea')) {
    const { labels, name, id } = element as HTMLInputElement;
    if ([...(labels ?? [])].some((label) => SAYS_SECRET.test(rendered(label)))) return true;
    if (SAYS_SECRET.test(`${name} ${id}`)) return true;
  }
  for (let at: Element | null = element, steps = 0; at && steps < 4; at = at.parentElement, steps++) {
    const around = rendered(at).replace(value, '');
    if (around.length > MOST_LABEL) break;
    if (SAYS_SECRET.test(around)) return true;
  }
  const above = headings.findLast(
    (one) => one.compareDocumentPosition(element) & Node.DOCUMENT_POSITION_FOLLOWING,
  );
  return above !== undefined && SAYS_SECRET.test(rendered(above));
}

const COVER = 'qve2-switching-secret';

/** In the picture only: the page stays as it is. */
function cover(texts: Range[], fields: HTMLElement[]) {
  for (const field of fields) field.style.setProperty('-webkit-text-fill-color', 'transparent', 'important');
  for (const root of new Set(texts.map(({ startContainer }) => rootOf(startContainer.parentElement!)))) {
    const hasCover = root.adoptedStyleSheets.some(({ cssRules }) => cssRules[0]?.cssText.includes(COVER));
    if (hasCover) continue;
    const sheet = new CSSStyleSheet();
    sheet.replaceSync(`::highlight(${COVER}) { color: transparent; background-color: gray }`);
    root.adoptedStyleSheets.push(sheet);
  }
  CSS.highlights.set(COVER, new Highlight(...texts));
}

function rangeOf(node: Node, from: number, { length }: string): Range {
  const range = document.createRange();
  range.setStart(node, from);
  range.setEnd(node, from + length);
  return range;
}

/** Answers them, and paints them over. */
export function swShownSecrets(): string[] {
  const headings = deepQ('h1, h2, h3, h4, h5, h6, legend, [role=heading]').filter(visible);
  const found = new Set<string>();
  const random: { node: Node; value: string; index: number }[] = [];
  const fields: HTMLElement[] = [];
  let judged = 0;
  const judge = (element: Element, value: string) => {
    if (found.has(value)) return true;
    if (judged++ >= MOST_JUDGED || isCalledSecret(element, value, headings)) found.add(value);
    return found.has(value);
  };
  for (const element of deepQ('*')) {
    if (/^(?:SCRIPT|STYLE|NOSCRIPT|TEMPLATE|OPTION)$/.test(element.tagName)) continue;
    if (/^(?:INPUT|TEXTAREA)$/.test(element.tagName)) {
      const { value: typed } = element as HTMLInputElement;
      if (randomIn(typed).filter(({ value }) => judge(element, value)).length) fields.push(element);
      continue;
    }
    for (const name of element.getAttributeNames().filter((one) => COPIED.test(one)))
      for (const { value } of randomIn(element.getAttribute(name) ?? '')) judge(element, value);
    for (const node of textsOf(element)) {
      for (const { value, index } of node.length < 16 ? [] : randomIn(node.data)) {
        judge(element, value);
        random.push({ node, value, index });
      }
    }
  }
  // one place says what it is, and it may stand in others too
  const shown = random.filter(({ value }) => found.has(value));
  cover(
    shown.map(({ node, value, index }) => rangeOf(node, index, value)),
    fields,
  );
  return [...found];
}
