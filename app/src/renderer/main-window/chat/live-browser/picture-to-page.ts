interface Point {
  x: number;
  y: number;
}

interface Size {
  width: number;
  height: number;
}

/**
 * The point of the agent's page that the pointer is on. Undefined if the pointer is beside the picture, which is
 * centred in its box, or if there is no picture yet.
 */
export function frameToPage(pointer: Point, box: Point & Size, picture: Size): Point | undefined {
  if (!picture.width || !picture.height) return undefined;
  const scale = Math.min(box.width / picture.width, box.height / picture.height) || 1;
  const x = (pointer.x - box.x - (box.width - picture.width * scale) / 2) / scale;
  const y = (pointer.y - box.y - (box.height - picture.height * scale) / 2) / scale;
  if (x < 0 || y < 0 || x > picture.width || y > picture.height) return undefined;
  return { x: Math.round(x), y: Math.round(y) };
}
