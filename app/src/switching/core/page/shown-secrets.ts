// Finds the secrets that a page shows: passwords, and long random values that the page calls a key, token or secret.
import { isDistinctive, isKeyName, isRandom, isSecretName, isValue } from '../secret-names.ts';
import { namedIn } from '../secrets.ts';
import { columnOf, forgetLabels, isBehindSecretLabel, isSecretField, isSecretText } from './shared/called.ts';
import { deepQ, deepWalk, forgetWalk, rootOf } from './shared/deep.ts';
import { textsOf } from './shared/plain.ts';
import { visible } from './shared/sight.ts';
import { rendered } from './shared/text.ts';

const VALUE = /[\w+/=.~-]{16,}/g;
/** After this many slow checks of the texts around a value, all further random values are hidden. */
const MOST_JUDGED = 3000;
const MOST_LABEL = 200;

/** Attributes that may contain the text that a button copies, while the page shows only dots. */
const COPIED = /clip|copy|value|text/i;
const isCopied = (name: string, value: string) =>
  /clip(?!-?(?:path|rule))|copy/i.test(name) && isValue(value) && isDistinctive(value);

/**
 * The random values in a text. Of an address, only the part from its first random value on, since other addresses may
 * begin alike.
 */
const randomIn = (text: string) =>
  [...text.matchAll(VALUE)].flatMap(({ 0: whole, index }) => {
    const parts = whole.split('/');
    const first = parts.findIndex(isRandom);
    const value = parts.slice(first).join('/');
    return first < 0 || value.length < 12 ? [] : { value, index: index + whole.length - value.length };
  });

/** Whether the texts near a value, or the heading of its column, call it a secret. */
function isCalledSecret(element: Element, value: string, headings: Element[]): boolean {
  const column = columnOf(element);
  if (column && !column.contains(element) && isKeyName(rendered(column))) return true;
  if (element.matches('input, textarea')) {
    const { labels, name, id } = element as HTMLInputElement;
    if ([...(labels ?? [])].some((label) => isKeyName(rendered(label)))) return true;
    if (isKeyName(`${name} ${id}`)) return true;
  }
  for (let at: Element | null = element, steps = 0; at && steps < 4; at = at.parentElement, steps++) {
    const around = rendered(at).replace(value, '');
    if (around.length > MOST_LABEL) break;
    if (isKeyName(around)) return true;
  }
  const above = headings.findLast(
    (one) => one.compareDocumentPosition(element) & Node.DOCUMENT_POSITION_FOLLOWING,
  );
  return above !== undefined && isKeyName(rendered(above));
}

const COVER = 'qve2-switching-secret';

/**
 * Styles that make letters invisible. Used for secrets in fields and drawings, where browsers don't draw the highlight
 * that covers all other secrets.
 */
const WITHOUT_LETTERS = {
  '-webkit-text-fill-color': 'transparent',
  '-webkit-text-stroke-width': '0',
  'text-shadow': 'none',
  fill: 'transparent',
  stroke: 'none',
};

/** Covers the secrets, so that they can't be read in pictures of the page. */
function cover(texts: Range[], fields: HTMLElement[]) {
  const drawn = texts.map(({ startContainer }) => startContainer.parentElement as Element | null);
  for (const { style } of [...fields, ...drawn.filter((one) => one instanceof SVGElement)])
    for (const [name, value] of Object.entries(WITHOUT_LETTERS)) style.setProperty(name, value, 'important');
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

/**
 * The places of all `values` in the texts. Searches the joined texts, since a page may have thousands of texts and of
 * values.
 */
function placesOf(values: string[], texts: Text[]) {
  const all = texts.map(({ data }) => data).join('\0');
  const matches: { value: string; index: number }[] = [];
  for (const value of values)
    for (let index = -1; (index = all.indexOf(value, index + 1)) >= 0;) matches.push({ value, index });
  matches.sort((one, other) => other.index - one.index);
  let start = 0;
  return texts.flatMap((node) => {
    const end = start + node.data.length;
    const own: { node: Text; value: string; index: number }[] = [];
    while (matches.length && matches.at(-1)!.index < end) {
      const { value, index } = matches.pop()!;
      own.push({ node, value, index: index - start });
    }
    start = end + 1;
    return own;
  });
}

const SILENT = /^(?:SCRIPT|STYLE|NOSCRIPT|TEMPLATE|OPTION)$/;
const HOLDS_TEXT =
  'textarea, input:not([type=checkbox], [type=radio], [type=submit], [type=button], ' +
  '[type=reset], [type=image], [type=file], [type=range], [type=color])';

/** Finds all secrets that the page shows, and covers them. */
export function swShownSecrets(): string[] {
  const headings = deepQ('h1, h2, h3, h4, h5, h6, legend, [role=heading]').filter(visible);
  const found = new Set<string>();
  /** The secrets that were found by their name, not because they look random. */
  const called = new Set<string>();
  const typed = new Set<string>();
  /** How often each value was found beside a label, or below a column's heading, that names a secret. */
  const counts = new Map<string, number>();
  const random: { node: Node; value: string; index: number }[] = [];
  const add = (value: string) => found.add(value) && called.add(value);
  const texts: Text[] = [];
  const fields: HTMLElement[] = [];
  let judged = 0;
  const judge = (element: Element, value: string) => {
    if (found.has(value)) return true;
    if (judged++ >= MOST_JUDGED || isCalledSecret(element, value, headings)) found.add(value);
    return found.has(value);
  };
  function readField(field: HTMLInputElement) {
    const value = field.value.trim();
    if (!value) return;
    const isSecret = field.matches(HOLDS_TEXT) && (field.type === 'password' || isSecretField(field));
    const named = namedIn(value).filter(isDistinctive);
    const keys = randomIn(value).filter((one) => judge(field, one.value));
    // if a key has several lines, each line is hidden by itself
    const parts = isSecret ? (/\n/.test(value) ? value.split(/\s+/).filter(isDistinctive) : [value]) : named;
    for (const part of parts.filter(isValue)) {
      add(part);
      typed.add(part);
    }
    if (isSecret || named.length || keys.length) fields.push(field);
  }
  for (const element of deepQ('*')) {
    if (SILENT.test(element.tagName)) continue;
    if (/^(?:INPUT|TEXTAREA)$/.test(element.tagName)) {
      readField(element as HTMLInputElement);
      continue;
    }
    for (const name of element.getAttributeNames().filter((one) => COPIED.test(one))) {
      const copied = element.getAttribute(name) ?? '';
      for (const { value } of randomIn(copied)) judge(element, value);
      if (
        isCopied(name, copied) &&
        isSecretName(rendered(element) || element.ariaLabel || element.title || '')
      )
        add(copied);
    }
    const own = textsOf(element).filter(({ data }) => data.trim().length > 3);
    if (!own.length) continue;
    texts.push(...own);
    const isSecret = isSecretText(element);
    for (const node of own) {
      for (const { value, index } of node.length < 16 ? [] : randomIn(node.data)) {
        judge(element, value);
        random.push({ node, value, index });
      }
      for (const value of namedIn(node.data)) if (isDistinctive(value)) add(value);
      const value = node.data.replace(/^[\s:：]+/, '').trim();
      if (!(isSecret || isBehindSecretLabel(node)) || !isValue(value)) continue;
      counts.set(value, (counts.get(value) ?? 0) + 1);
      add(value);
    }
  }
  // an ordinary word in many rows isn't a secret but a state, such as "Required"
  for (const [value, count] of counts)
    if (count > 3 && !isDistinctive(value) && !typed.has(value)) found.delete(value);
  // a secret that is named in one place may also appear in others, where it has to be covered too
  const places = random.filter(({ value }) => found.has(value));
  const known = new Set(random.map(({ value }) => value));
  places.push(
    ...placesOf(
      [...found].filter((value) => called.has(value) && !known.has(value)),
      texts,
    ),
  );
  cover(
    places.map(({ node, value, index }) => rangeOf(node, index, value)),
    fields,
  );
  return [...found];
}

const world = globalThis as unknown as { __qve2SwCover?: MutationObserver };

/**
 * While covering is on, new secrets are covered before they are shown. It is needed for a picture of a page that still
 * changes. Returns whether covering was on in this document.
 */
export function swKeepCovered(isOn: boolean): boolean {
  const wasKept = world.__qve2SwCover !== undefined;
  world.__qve2SwCover?.disconnect();
  delete world.__qve2SwCover;
  if (!isOn) return wasKept;
  const observer = new MutationObserver(coverAgain);
  function coverAgain() {
    forgetWalk();
    forgetLabels();
    swShownSecrets();
    for (const { root } of deepWalk().scopes)
      observer.observe(root, { childList: true, characterData: true, subtree: true });
  }
  coverAgain();
  world.__qve2SwCover = observer;
  return wasKept;
}
