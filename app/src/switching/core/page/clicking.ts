// Pressing what an earlier call has numbered.
import { inactive } from './record/common.ts';
import { deepFind, upOf } from './shared/deep.ts';

function numbered(stampAttr: string, swid: number | string) {
  const selector = `[${stampAttr}=${JSON.stringify(String(swid))}]`;
  return document.querySelector<HTMLElement>(selector) ?? deepFind(selector);
}

/** Its place once it stands in the middle of the window. A page that scrolls smoothly would not have moved yet. */
function broughtIntoView(element: HTMLElement): DOMRect {
  try {
    element.scrollIntoView({ block: 'center', inline: 'center', behavior: 'instant' });
  } catch {
    // then it is pressed where it is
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
 * Some controls wait far outside until the pointer stands on their row: the middle of the first thing around such a one that
 * can be seen. Null for a control inside the window, which needs none.
 */
export function swPlaceAround(stampAttr: string, swid: number | string) {
  const element = numbered(stampAttr, swid);
  /** What of it lies in the window. */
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

/** Where the content of this frame lies in the window by now; null when a foreign document stands around it. */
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

/** By events made here: for when no real press may be given. */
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
      // the page may have taken such events away
    }
  };
  point('pointerdown');
  element.dispatchEvent(new MouseEvent('mousedown', shape));
  point('pointerup');
  element.dispatchEvent(new MouseEvent('mouseup', shape));
  element.click();
  return { ok: true };
}

/** False in a document that was loaded after the last numbering. */
export const swIsNumbered = (stampAttr: string) => deepFind(`[${stampAttr}]`) !== undefined;
