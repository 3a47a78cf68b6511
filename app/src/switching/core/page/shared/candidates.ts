// Finds the elements that can be clicked. In an unchanged document their order is always the same.
import { deepClosest, deepQ, upOf } from './deep.ts';
import { visible } from './sight.ts';
import { norm, rendered } from './text.ts';

export const PRESSABLE =
  'a[href], button, input[type=button], input[type=submit], input[type=reset], [role=button], [role=menuitem], ' +
  '[role=tab], [role=link], [role=switch], [role=checkbox], [role=treeitem], [role=option], summary, [onclick], ' +
  '[aria-haspopup], [aria-expanded]';

export const controlText = (element: Element) =>
  norm(element.getAttribute('aria-label') || rendered(element) || element.getAttribute('title'));

const hasPointer = (element: Element | null) =>
  element !== null && getComputedStyle(element).cursor === 'pointer';

/**
 * Whether only the shape of the mouse pointer shows that an element can be clicked. Of nested elements with the same
 * text, only the outermost counts.
 */
function isInferred(element: HTMLElement): boolean {
  if (deepClosest(element, PRESSABLE) || !visible(element) || !hasPointer(element)) return false;
  if (/^(?:HTML|BODY|INPUT|TEXTAREA|SELECT|OPTION)$/.test(element.tagName)) return false;
  const text = controlText(element);
  const { width, height } = element.getBoundingClientRect();
  if (text.length > 120 || width > Math.min(0.65 * innerWidth, 700) || height > 160) return false;
  if (!text && !deepQ('svg, img', element).length) return false;
  if (deepQ(PRESSABLE, element).some(visible)) return false;
  const parent = upOf(element);
  return !(parent && hasPointer(parent) && controlText(parent) === text);
}

export function interactiveCandidates() {
  const inferred = new Set(deepQ('*').slice(0, 6000).filter(isInferred));
  return { candidates: [...deepQ(PRESSABLE), ...inferred], inferred };
}

/** Numbers the visible elements from 0 without gaps. Calls `use` with each element and its number. */
export function stampCandidates(
  candidates: HTMLElement[],
  stampAttr: string,
  most: number,
  use: (element: HTMLElement, swid: number) => void = () => {},
) {
  for (const old of deepQ(`[${stampAttr}]`)) old.removeAttribute(stampAttr);
  const met = new Set<Element>();
  let stamped = 0;
  for (const element of candidates) {
    if (stamped >= most) return { stamped, truncated: true };
    if (met.has(element) || !visible(element)) continue;
    met.add(element);
    use(element, stamped);
    element.setAttribute(stampAttr, String(stamped++));
  }
  return { stamped, truncated: false };
}
