// Builds a tree of elements in one expression: `h('p.muted', { dir: 'auto' }, 'Text', h('b', name))`.
import { el } from './element.ts';
import { latestDate } from './latest-date.ts';
import { localize, type LocalizedProperty } from './localized-nodes.ts';

/** Text is never parsed as HTML. A function is a text that follows the app's language. */
export type Child = Node | string | number | (() => string) | false | null | undefined | readonly Child[];

type Listeners = {
  [Name in keyof HTMLElementEventMap as `on${Name}`]?: (event: HTMLElementEventMap[Name]) => unknown;
};

/** Attributes and properties by name. Values that are null, undefined or false are left out. */
export interface Props extends Listeners {
  /** More classes, added to those of `spec`. */
  class?: string | false;
  style?: Record<string, string>;
  dataset?: Record<string, string | number | undefined>;
  [name: string]: unknown;
}

type TagOf<Spec extends string> = Spec extends `${infer Tag}.${string}` ? Tag : Spec;
type ElementOf<Spec extends string> =
  TagOf<Spec> extends keyof HTMLElementTagNameMap ? HTMLElementTagNameMap[TagOf<Spec>] : HTMLElement;

/**
 * Builds an element. `spec` is a tag with classes, such as "button.primary", by default a div. The number 0 as `first`
 * is left out, so put numbers in a list: `h('b', [count])`.
 */
export function h<Spec extends string>(spec: Spec, first?: Props | Child, ...rest: Child[]): ElementOf<Spec> {
  const [tag, ...classes] = spec.split('.');
  const element = document.createElement(tag || 'div');
  if (classes.length) element.className = classes.join(' ');
  // children first: a select accepts its value only once it has options
  element.append(...nodesOf([!isProps(first) && (first || null), rest]));
  if (isProps(first)) for (const [name, value] of Object.entries(first)) setProp(element, name, value);
  // an empty placeholder lets the styles recognise an empty field, which then follows the window's direction
  if (element.dir === 'auto' && 'placeholder' in element && !element.hasAttribute('placeholder'))
    element.setAttribute('placeholder', '');
  const latest = tag === 'input' && latestDate[(element as HTMLInputElement).type];
  if (latest && !element.hasAttribute('max')) element.setAttribute('max', latest);
  return element as ElementOf<Spec>;
}

/** Replaces the content of `parent`. */
export function fill<Parent extends Element>(parent: Parent, ...children: Child[]): Parent {
  parent.replaceChildren(...nodesOf(children));
  return parent;
}

/** Leaves an unchanged text alone: a selection in it stays, and screen readers don't repeat it. */
export function setText(element: Element, text: string) {
  if (element.textContent !== text) element.textContent = text;
}

export function nodesOf(child: Child): Node[] {
  if (child === null || child === undefined || child === false) return [];
  if (child instanceof Node) return [child];
  if (typeof child === 'object') return child.flatMap(nodesOf);
  return [typeof child === 'function' ? el('span', '', child) : new Text(String(child))];
}

export const isProps = (value: unknown): value is Props =>
  typeof value === 'object' && value !== null && Object.getPrototypeOf(value) === Object.prototype;

/** Properties whose value may be a function, each with the name under which `localize` keeps it up to date. */
const localized: Record<string, LocalizedProperty> = {
  placeholder: 'placeholder',
  alt: 'alt',
  title: 'tip',
  ariaLabel: 'ariaLabel',
  'aria-label': 'ariaLabel',
};

function setProp(element: HTMLElement, name: string, value: unknown) {
  if (value === null || value === undefined || value === false) return;
  const bound = localized[name];
  if (typeof value === 'function' && bound) localize(element, value as () => string, bound);
  else if (typeof value === 'function' && name.startsWith('on'))
    element.addEventListener(name.slice(2).toLowerCase(), value as EventListener);
  else if (name === 'class') element.className = `${element.className} ${value}`.trim();
  else if (name === 'style') for (const entry of Object.entries(value)) setStyle(element, ...entry);
  else if (name === 'dataset')
    Object.assign(element.dataset, Object.fromEntries(Object.entries(value).filter(isGiven)));
  else if (isProperty(element, name, value)) Object.assign(element, { [name]: value });
  else element.setAttribute(name, value === true && !name.startsWith('aria-') ? '' : String(value));
}

const isGiven = ([, value]: [string, unknown]) => value !== undefined;

/**
 * Whether the value is set as a property, else as an attribute. Of strings only `value` and ARIA texts are properties,
 * so that no name, such as "innerHTML", can turn a string into HTML.
 */
function isProperty(element: HTMLElement, name: string, value: unknown) {
  if (!(name in element) || /HTML$/.test(name)) return false;
  return typeof value !== 'string' || name === 'value' || /^aria[A-Z]/.test(name);
}

function setStyle({ style }: HTMLElement, name: string, value: string) {
  if (name.includes('-')) style.setProperty(name, value);
  else Object.assign(style, { [name]: value });
}
