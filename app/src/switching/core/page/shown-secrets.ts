// Keys that a page shows in the open: long random values that it calls a key, a token or a secret.
import { deepQ, rootOf } from './shared/deep.ts';
import { visible } from './shared/sight.ts';
import { rendered } from './shared/text.ts';

const VALUE = /[\w+/=.~-]{16,}/g;
const SAYS_SECRET = /(?:^|[^a-z])(?:api|auth|access)?[ _-]?(?:key|token|secret)s?(?![a-z])|מפתח|טוקן|סוד/i;
const MOST_TEXTS = 20_000;
const MOST_LABEL = 200;

/** Letters and digits take turns as in no word, name or date. */
const isRandom = (text: string) => (text.match(/[a-z](?=\d)|\d(?=[a-z])/gi) ?? []).length > 3;

const randomIn = (text: string) => (text.match(VALUE) ?? []).filter(isRandom);

/** What stands close by, and in a table what heads the column. */
function isCalledSecret(element: Element, value: string, headings: Element[]): boolean {
  const cell = element.closest('td');
  const column = cell?.closest('table')?.rows[0]?.cells[cell.cellIndex];
  if (column && column !== cell && SAYS_SECRET.test(rendered(column))) return true;
  const { labels, name = '', id } = element as HTMLInputElement;
  if ([...(labels ?? [])].some((label) => SAYS_SECRET.test(rendered(label)))) return true;
  if (element.matches('input, textarea') && SAYS_SECRET.test(`${name} ${id}`)) return true;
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

/** In the picture only: the page stays as it is. */
function cover(ranges: Range[], fields: HTMLElement[]) {
  for (const field of fields) field.style.setProperty('-webkit-text-fill-color', 'transparent', 'important');
  if (!ranges.length) return;
  const name = 'qve2-switching-secret';
  if (!CSS.highlights.has(name))
    for (const root of new Set(ranges.map(({ startContainer }) => rootOf(startContainer.parentElement!)))) {
      const sheet = new CSSStyleSheet();
      sheet.replaceSync(`::highlight(${name}) { color: transparent; background-color: gray }`);
      root.adoptedStyleSheets.push(sheet);
    }
  CSS.highlights.set(name, new Highlight(...ranges));
}

/** Answers them, and paints them over. */
export function swShownSecrets(): string[] {
  const headings = deepQ('h1, h2, h3, h4, h5, h6, legend, [role=heading]').filter(visible);
  const found = new Set<string>();
  const ranges: Range[] = [];
  const fields: HTMLElement[] = [];
  let left = MOST_TEXTS;
  for (const element of deepQ('body, body *')) {
    if (left-- < 0) break;
    if (/^(?:SCRIPT|STYLE|NOSCRIPT|TEMPLATE|OPTION)$/.test(element.tagName)) continue;
    const { value } = element as HTMLInputElement;
    if (element.matches('input, textarea') && typeof value === 'string') {
      const secrets = randomIn(value).filter((one) => isCalledSecret(element, one, headings));
      if (secrets.length) fields.push(element);
      secrets.forEach((one) => found.add(one));
      continue;
    }
    for (const node of element.childNodes) {
      const text = node.nodeType === Node.TEXT_NODE ? (node.nodeValue ?? '') : '';
      for (const secret of text.length < 16 ? [] : randomIn(text)) {
        if (!found.has(secret) && !isCalledSecret(element, secret, headings)) continue;
        found.add(secret);
        const range = document.createRange();
        range.setStart(node, text.indexOf(secret));
        range.setEnd(node, text.indexOf(secret) + secret.length);
        ranges.push(range);
      }
    }
  }
  cover(ranges, fields);
  return [...found];
}
