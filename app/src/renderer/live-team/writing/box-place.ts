// Places a box beside a card.

interface Rect {
  left: number;
  top: number;
  width: number;
  height: number;
}

export interface Anchor {
  /** The card's position, in pixels relative to `#stage`. */
  rect: Rect;
  /** True if the card is on the map of who reports to whom, with subordinates beside it that the box must not cover. */
  growsToEnd: boolean;
}

interface Space {
  width: number;
  height: number;
  /** The space that the toolbar needs at the top. */
  top: number;
  rtl: boolean;
}

export function boxPlace({ rect, growsToEnd }: Anchor, box: { width: number; height: number }, space: Space) {
  const { left, top, width, height } = rect;
  const right = left + width;
  const free = space.rtl ? left : space.width - right;
  let x: number;
  let y: number;
  if (!growsToEnd && free > box.width + 30) {
    x = space.rtl ? left - 16 - box.width : right + 16;
    y = top + height / 2 - 46;
  } else {
    x = space.rtl ? right - box.width : left;
    const below = top + height + 14;
    const above = top - 14 - box.height;
    const fitsBelow = below + box.height <= space.height - 12;
    y = fitsBelow || above < space.top ? below : above;
  }
  const within = (at: number, most: number) => Math.round(Math.max(12, Math.min(at, most - 12)));
  return { x: within(x, space.width - box.width), y: within(y, space.height - box.height) };
}
