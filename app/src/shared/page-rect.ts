/** Where a page is to lie in the main window, counted from the left and the top in either direction of writing. */
export interface PageRect {
  x: number;
  y: number;
  width: number;
  height: number;
  radius?: number;
}

/** A window's page measures in its own pixels; at another text size the window's are `factor` times as many. */
export function scaledRect(
  { x, y, width, height, radius = 0 }: PageRect,
  factor: number,
): Required<PageRect> {
  const scaled = (value: number) => (Number(value) || 0) * factor;
  return { x: scaled(x), y: scaled(y), width: scaled(width), height: scaled(height), radius: scaled(radius) };
}

/** Those that lie over the main window's own page. */
export type PlacedPageName = 'team' | 'preview';
