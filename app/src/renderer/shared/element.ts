import { localize } from './localized-nodes.ts';

/** The element with this id. One that the page may lack is asked for with `document.getElementById`. */
export function $<Kind extends HTMLElement = HTMLElement>(id: string): Kind {
  const element = document.getElementById(id);
  if (!element) throw new Error(`The page has no element "${id}"`);
  return element as Kind;
}

/** A new element. A text given as a function follows the window's language. */
export function el<Tag extends keyof HTMLElementTagNameMap>(
  tag: Tag,
  className = '',
  text?: string | (() => string),
): HTMLElementTagNameMap[Tag] {
  const element = document.createElement(tag);
  if (className) element.className = className;
  if (typeof text === 'function') localize(element, text);
  else if (text !== undefined) element.textContent = text;
  return element;
}
