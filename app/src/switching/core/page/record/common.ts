// Functions that name and measure elements for the page's record.
import { deepClosest, hostOf, rootOf } from '../shared/deep.ts';
import { childrenOf, idOf } from '../shared/plain.ts';
import { visible } from '../shared/sight.ts';
import { norm, rendered, short } from '../shared/text.ts';

export type Rect = [x: number, y: number, width: number, height: number];

export interface Safety {
  DESTRUCTIVE_LABELS?: string[];
  UNSAFE_URL_PATTERNS?: string[];
}

export function rectOf(element: Element): Rect {
  const { left, top, width, height } = element.getBoundingClientRect();
  return [Math.round(left + scrollX), Math.round(top + scrollY), Math.round(width), Math.round(height)];
}

const hasStableId = (element: Element) => idOf(element) !== '' && !/^\d|\d{4}/.test(idOf(element));
const stableClasses = (element: Element) =>
  [...element.classList].filter((name) => /^[a-z][\w-]{1,30}$/i.test(name) && !/\d{3}/.test(name));

const shallowPath = (element: Element) =>
  hasStableId(element)
    ? `#${CSS.escape(idOf(element))}`
    : [element.tagName.toLowerCase(), ...stableClasses(element).slice(0, 2).map(CSS.escape)].join('.');

/** The hosts of the shadow roots around the element, the outermost first, as the beginning of a selector. */
export function hostPrefix(element: Element): string {
  const hosts: string[] = [];
  for (let host = hostOf(element); host && hosts.length < 4; host = hostOf(host))
    hosts.unshift(shallowPath(host));
  return hosts.map((host) => `${host} >>> `).join('');
}

/** A selector by which people and later captures recognise an element. Browsers can't use it in a shadow root. */
export function cssPath(element: Element | null | undefined): string {
  if (!(element instanceof Element)) return '';
  const byId = `#${CSS.escape(idOf(element))}`;
  if (hasStableId(element) && rootOf(element).querySelectorAll(byId).length === 1)
    return hostPrefix(element) + byId;
  const steps: string[] = [];
  for (
    let at: Element | null = element;
    at && at !== document.body && steps.length < 9;
    at = at.parentElement
  ) {
    if (hasStableId(at)) {
      steps.unshift(`#${CSS.escape(idOf(at))}`);
      break;
    }
    const { tagName } = at;
    const { parentElement: parent } = at;
    const siblings = (parent ? childrenOf(parent) : [...rootOf(at).children]).filter(
      (one) => one.tagName === tagName,
    );
    const place = siblings.length > 1 ? `:nth-of-type(${siblings.indexOf(at) + 1})` : '';
    const classes = stableClasses(at).slice(0, 2).map(CSS.escape);
    steps.unshift([tagName.toLowerCase(), ...classes].join('.') + place);
  }
  return hostPrefix(element) + steps.join(' > ');
}

const byIds = (element: Element, ids: string | null) =>
  norm(ids)
    .split(' ')
    .filter(Boolean)
    .map((id) => rootOf(element).querySelector(`#${CSS.escape(id)}`));

export const referenced = (element: Element, attribute: string) =>
  byIds(element, element.getAttribute(attribute)).filter((one) => one !== null);

export const referencedText = (element: Element, attribute: string) =>
  short(
    byIds(element, element.getAttribute(attribute))
      .map((one) => (visible(one) ? rendered(one) : ''))
      .join(' '),
    300,
  );

export function labelOf(element: Element | null | undefined): string {
  if (!element) return '';
  const given = element.getAttribute('aria-label');
  if (given) return short(given, 100);
  const named = referenced(element, 'aria-labelledby').map(rendered).join(' ');
  if (norm(named)) return short(named, 100);
  const text = rendered(element);
  if (norm(text)) return short(text, 100);
  const alt = element.querySelector('img[alt]')?.getAttribute('alt');
  if (alt) return short(alt, 100);
  const { value } = element as HTMLInputElement;
  const last =
    element.getAttribute('title') ||
    (element instanceof HTMLInputElement && element.type === 'password' ? '' : value) ||
    element.getAttribute('name') ||
    element.getAttribute('placeholder');
  return short(last, 100);
}

export function inactive(element: Element): boolean {
  if ((element as HTMLButtonElement).disabled || element.matches(':disabled')) return true;
  return deepClosest(element, '[inert], [aria-disabled="true"]') !== null;
}

/** The hidden `select` for which a page draws its own control: beside that control, or beside an element around it. */
export function selectBehind(control: Element): HTMLSelectElement | undefined {
  if (!control.matches('[role=combobox], [aria-haspopup], [aria-expanded]')) return undefined;
  let at: Element | null = control;
  for (let steps = 0; at && steps < 3; steps++, at = at.parentElement)
    for (const beside of [at.previousElementSibling, at.nextElementSibling])
      if (beside instanceof HTMLSelectElement && !visible(beside)) return beside;
  return undefined;
}

/** The full address, or "" if the given one isn't valid. */
export const resolved = (address: string | null | undefined, base = document.baseURI) =>
  address ? (URL.parse(address, base)?.href ?? '') : '';

/** Whether the address runs a script instead of leading to a page. */
export const isScript = (address: string | null) => /^\s*javascript:/i.test(address ?? '');

/** Whether a script sends a request when the link is clicked. "write" if that changes something. */
export function scriptedLink(element: Element): 'read' | 'write' | undefined {
  const given = (...names: string[]) => names.map((name) => element.getAttribute(name)).find(Boolean) ?? '';
  const method = given('data-method', 'data-turbo-method', 'data-http-method');
  const writes = 'post, put, patch, delete'.split(', ').map((name) => `hx-${name}`);
  if (/^(?:post|put|patch|delete)$/i.test(method) || given(...writes)) return 'write';
  if (given('data-confirm', 'data-turbo-confirm', 'hx-confirm')) return 'write';
  return element.getAttribute('data-remote') === 'true' || given('hx-get') ? 'read' : undefined;
}

export const isWeb = (address: string) => /^https?:/i.test(address);

/** Whether anything was left out of the page's record because there was too much of it. */
export const cuts = { any: false };

/** The first items of a list. If there are more, notes in `cuts` that something was left out. */
export function capped<Item>(items: Item[], most: number): Item[] {
  if (items.length > most) cuts.any = true;
  return items.slice(0, most);
}
