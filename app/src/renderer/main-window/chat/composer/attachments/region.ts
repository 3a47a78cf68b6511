// Converts a drag over the shown picture into pixels of the original.

export type Point = { x: number; y: number };
type Size = { width: number; height: number };
export type Rectangle = Point & Size;

/** A selection this narrow or low counts as accidental. */
const accidentalSize = 12;

/** The rectangle between two corners, in any order. Nothing for an accidental drag. */
export function spanned(from: Point, to: Point): Rectangle | undefined {
  const [width, height] = [Math.abs(to.x - from.x), Math.abs(to.y - from.y)];
  if (width <= accidentalSize || height <= accidentalSize) return undefined;
  return { x: Math.min(from.x, to.x), y: Math.min(from.y, to.y), width, height };
}

/** The selected part, in pixels of the original picture; without a selection, the whole picture. */
export function partOfPicture(
  selection: Rectangle | undefined,
  shownWidth: number,
  picture: Size,
): Rectangle {
  if (!selection) return { x: 0, y: 0, ...picture };
  const own = (shown: number) => Math.round((shown * picture.width) / shownWidth);
  return {
    x: own(selection.x),
    y: own(selection.y),
    width: own(selection.width),
    height: own(selection.height),
  };
}
