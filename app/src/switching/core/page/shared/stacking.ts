// Finds the topmost of several open layers, such as dialogs and menus.
import { deepContains, deepQ, rootOf, upOf } from './deep.ts';

const ABOVE_ALL = 2 ** 31;

function isIn(element: Element, state: string): boolean {
  try {
    return element.matches(state);
  } catch {
    return false;
  }
}

export function stackZ(element: Element): number {
  if (isIn(element, ':modal') || isIn(element, ':popover-open')) return ABOVE_ALL;
  let highest = 0;
  let at: Element | null = element;
  for (let steps = 0; at && steps < 20; steps++, at = upOf(at))
    highest = Math.max(highest, parseInt(getComputedStyle(at).zIndex, 10) || 0);
  return highest;
}

export function topmost<Layer extends Element>(layers: Layer[]): Layer | undefined {
  let best: Layer | undefined;
  let height = -1;
  for (const layer of layers) {
    const own = stackZ(layer);
    if (own < height) continue;
    const box = layer.getBoundingClientRect();
    let hit: Element | null = null;
    try {
      hit = rootOf(layer).elementFromPoint(
        Math.round(box.left + box.width / 2),
        Math.round(box.top + box.height / 2),
      );
    } catch {
      // if this can't be checked, assumes that nothing covers the layer
    }
    if (hit && !deepContains(layer, hit)) continue;
    best = layer;
    height = own;
  }
  return best ?? layers.at(-1);
}

/** The elements that count as an open layer when screens are compared and when a page is recorded. */
export const OVERLAYS =
  'dialog[open], [popover]:popover-open, [role=dialog], [aria-modal="true"], .modal.show, .modal.in, ' +
  '.MuiDialog-paper, .ant-modal, [role=menu], [role=listbox], .dropdown-menu.show, .MuiPopover-paper, .MuiMenu-paper';

/** Whether a list to choose from lies in the page, such as contacts beside their details, and isn't opened over it. */
function isInPage(element: Element): boolean {
  if (!element.matches('[role=listbox]') || stackZ(element) === ABOVE_ALL) return false;
  for (let at: Element | null = element; at; at = upOf(at))
    if (/^(?:fixed|absolute)$/.test(getComputedStyle(at).position)) return false;
  return true;
}

/** The elements for this selector that may be open layers, also those that aren't visible. */
export const layersFor = (selector: string) => deepQ(selector).filter((one) => !isInPage(one));

/** Whether the element floats over the page and covers at least `leastPart` of the window, but not its full height. */
export function isPlainLayer(element: Element, leastPart: number): boolean {
  if (!/^(?:fixed|absolute)$/.test(getComputedStyle(element).position)) return false;
  const { width, height } = element.getBoundingClientRect();
  return width * height >= innerWidth * innerHeight * leastPart && height < innerHeight * 0.98;
}

/**
 * For a page where nothing fits `OVERLAYS`: whether the element looks like an open layer, because it is large and lies
 * far above the page.
 */
export const isPlainOverlay = (element: Element) =>
  parseInt(getComputedStyle(element).zIndex, 10) >= 100 && isPlainLayer(element, 0.25);
