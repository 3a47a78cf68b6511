// Calculates where a menu opens: beside its anchor, and wholly inside the window.

export interface MenuPlacing {
  /** The edge of the anchor that the menu lines up with; "start" by default. */
  align?: 'start' | 'end';
  /** The preferred side of the anchor; "below" by default. */
  side?: 'below' | 'above';
}

interface Size {
  width: number;
  height: number;
}

const GAP = 2;
const MARGIN = 8;

export function placeMenu(
  menu: Size,
  anchor: Size & { x: number; y: number },
  room: Size & { rtl: boolean },
  { align = 'start', side = 'below' }: MenuPlacing = {},
) {
  const below = anchor.y + anchor.height + GAP;
  const above = anchor.y - GAP - menu.height;
  const standsBelow = below + menu.height <= room.height - MARGIN && (side === 'below' || above < MARGIN);
  const atRightEdge = room.rtl === (align === 'start');
  const x = atRightEdge ? anchor.x + anchor.width - menu.width : anchor.x;
  return {
    x: Math.max(MARGIN, Math.min(x, room.width - MARGIN - menu.width)),
    y: Math.max(MARGIN, standsBelow ? below : above),
  };
}
