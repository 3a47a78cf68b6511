// From a drag over the shown picture to the picture's own pixels.

export type Point = { x: number; y: number };
type Size = { width: number; height: number };
export type Rectangle = Point & Size;

/** A selection that is no wider or higher than this is a slip of the hand. */
const slip = 12;

/** Between two corners, whichever way they were dragged; nothing for a slip. */
export function spanned(from: Point, to: Point): Rectangle | undefined {
  const [width, height] = [Math.abs(to.x - from.x), Math.abs(to.y - from.y)];
  if (width <= slip || height <= slip) return undefined;
  return { x: Math.min(from.x, to.x), y: Math.min(from.y, to.y), width, height };
}

/** Without a selection, the whole picture. */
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
