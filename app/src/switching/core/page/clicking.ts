// Clicks controls. Finds them by the numbers that other functions have written into their attribute `stampAttr`.
import { inactive } from './record/common.ts';
import { deepFind, upOf } from './shared/deep.ts';

function numbered(stampAttr: string, swid: number | string) {
  const selector = `[${stampAttr}=${JSON.stringify(String(swid))}]`;
  return document.querySelector<HTMLElement>(selector) ?? deepFind(selector);
}

/** Scrolls an element to the middle of the window without an animation, and returns its new place. */
function broughtIntoView(element: HTMLElement): DOMRect {
  try {
    element.scrollIntoView({ block: 'center', inline: 'center', behavior: 'instant' });
  } catch {
    // the element can't be scrolled, so it is clicked where it is
  }
  return element.getBoundingClientRect();
}

export function swElementCenter(stampAttr: string, swid: number | string) {
  const element = numbered(stampAttr, swid);
  if (!element || inactive(element)) return null;
  const { left, top, width, height } = broughtIntoView(element);
  if (width < 1 || height < 1) return null;
  return {
    x: Math.round(left + width / 2),
    y: Math.round(top + height / 2),
    w: Math.round(width),
    h: Math.round(height),
  };
}

/**
 * For a control outside the window: the middle of the nearest visible element around it, as some controls only appear
 * under the pointer; -1, -1 if there is none. Null for a control that is inside the window, or gone.
 */
export function swPlaceAround(stampAttr: string, swid: number | string) {
  const element = numbered(stampAttr, swid);
  /** The middle of the visible part of an element. */
  const partOf = (one: Element) => {
    const { left, right, top, bottom } = one.getBoundingClientRect();
    const [x, width] = [Math.max(left, 0), Math.min(right, innerWidth) - Math.max(left, 0)];
    const [y, height] = [Math.max(top, 0), Math.min(bottom, innerHeight) - Math.max(top, 0)];
    return width > 1 && height > 1 ? { x: Math.round(x + width / 2), y: Math.round(y + height / 2) } : null;
  };
  if (!element) return null;
  const { left, top, width, height } = broughtIntoView(element);
  const [x, y] = [left + width / 2, top + height / 2];
  if (x >= 0 && y >= 0 && x < innerWidth && y < innerHeight) return null;
  for (let at = upOf(element); at && at !== document.body; at = upOf(at)) {
    const place = partOf(at);
    if (place) return place;
  }
  return { x: -1, y: -1 };
}

/** The position of this frame's content in the window. Null if a document around the frame can't be read. */
export function swFramePlace() {
  const place = { x: 0, y: 0 };
  for (let at: Window = window; at !== at.parent; at = at.parent) {
    const frame = at.frameElement;
    if (!frame) return null;
    const { left, top } = frame.getBoundingClientRect();
    const { paddingLeft, paddingTop } = getComputedStyle(frame);
    place.x += left + frame.clientLeft + parseFloat(paddingLeft);
    place.y += top + frame.clientTop + parseFloat(paddingTop);
  }
  return place;
}

/** Clicks a control by events that a script creates. Used if no real click is possible. */
export function swClick(stampAttr: string, swid: number | string): { ok: boolean; detail?: string } {
  const element = numbered(stampAttr, swid);
  if (!element) return { ok: false, detail: 'stamped element not found' };
  if (inactive(element)) return { ok: false, detail: 'control disabled' };
  const { left, top, width, height } = broughtIntoView(element);
  const shape = {
    bubbles: true,
    cancelable: true,
    view: window,
    clientX: left + width / 2,
    clientY: top + height / 2,
  };
  const point = (type: string) => {
    try {
      element.dispatchEvent(new PointerEvent(type, shape));
    } catch {
      // the page may have removed pointer events
    }
  };
  point('pointerdown');
  element.dispatchEvent(new MouseEvent('mousedown', shape));
  point('pointerup');
  element.dispatchEvent(new MouseEvent('mouseup', shape));
  element.click();
  return { ok: true };
}

/** Whether the document has numbered controls. False if it was loaded after they were numbered. */
export const swIsNumbered = (stampAttr: string) => deepFind(`[${stampAttr}]`) !== undefined;
