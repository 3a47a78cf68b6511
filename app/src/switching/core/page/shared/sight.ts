// Tells whether an element can be seen.
import { deepClosest, deepContains } from './deep.ts';

/** Whether the element is hidden inside a closed `details` element. */
function isFolded(element: Element): boolean {
  const closed = deepClosest(element, 'details:not([open])');
  if (!closed || closed === element) return false;
  const summary = [...closed.children].find(({ tagName }) => tagName === 'SUMMARY');
  return !summary || !deepContains(summary, element);
}

export function visible(element: unknown): element is HTMLElement {
  if (!(element instanceof Element) || isFolded(element)) return false;
  const { width, height } = element.getBoundingClientRect();
  if (width < 2 || height < 2) return false;
  const { display, visibility, opacity } = getComputedStyle(element);
  return display !== 'none' && visibility !== 'hidden' && Number(opacity || 1) > 0.02;
}
