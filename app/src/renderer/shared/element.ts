import { localize } from './localized-nodes.ts';

/** A fixed text, or a function for a text that follows the app's language. */
export type Words = string | (() => string);

export const textOf = (words: Words) => (typeof words === 'function' ? words() : words);

/** The element with this id; throws if there is none. For an optional element use `document.getElementById`. */
export function $<Kind extends HTMLElement = HTMLElement>(id: string): Kind {
  const element = document.getElementById(id);
  if (!element) throw new Error(`The page has no element "${id}"`);
  return element as Kind;
}

export function el<Tag extends keyof HTMLElementTagNameMap>(
  tag: Tag,
  className = '',
  text?: Words,
): HTMLElementTagNameMap[Tag] {
  const element = document.createElement(tag);
  if (className) element.className = className;
  if (typeof text === 'function') localize(element, text);
  else if (text !== undefined) element.textContent = text;
  return element;
}

export const withId = <Kind extends HTMLElement>(id: string, element: Kind) => Object.assign(element, { id });

/** A button that doesn't submit forms. */
export function button(
  className: string,
  text: Words | undefined,
  onClick: () => unknown,
): HTMLButtonElement {
  const made = el('button', className, text);
  made.type = 'button';
  made.onclick = () => void onClick();
  return made;
}
