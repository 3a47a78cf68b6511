/** The place of a page in the main window. `x` is counted from the left, even in right-to-left languages. */
export interface PageRect {
  x: number;
  y: number;
  width: number;
  height: number;
  radius?: number;
}

/** Converts a page's CSS pixels into the window's pixels. `factor` is the page's zoom. */
export function scaledRect(
  { x, y, width, height, radius = 0 }: PageRect,
  factor: number,
): Required<PageRect> {
  const scaled = (value: number) => (Number(value) || 0) * factor;
  return { x: scaled(x), y: scaled(y), width: scaled(width), height: scaled(height), radius: scaled(radius) };
}

/** The pages that are placed over the main window's own page. */
export type PlacedPageName = 'team' | 'preview';
