// Places a menu beside the pointer, or on the other side where the window would cut it off.

const MARGIN = 8;

interface Size {
  width: number;
  height: number;
}

const within = (at: number, least: number, most: number) =>
  Math.max(least, Math.min(at, Math.max(least, most)));

export function menuAtPointer(
  { width, height }: Size,
  { x, y }: { x: number; y: number },
  room: Size & { rtl: boolean },
) {
  let left = room.rtl ? x - width : x;
  if (left + width > room.width - MARGIN) left = x - width;
  if (left < MARGIN) left = x;
  const top = y + height > room.height - MARGIN ? y - height : y;
  return {
    x: Math.round(within(left, MARGIN, room.width - width - MARGIN)),
    y: Math.round(within(top, MARGIN, room.height - height - MARGIN)),
  };
}
