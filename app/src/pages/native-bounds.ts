// Converts a rectangle that a page has measured into the place of a view.
import type { PageRect } from '../shared/page-rect.ts';
import type { Bounds, ViewPlace } from '../shell/index.ts';

/** Rounds a place in the window to whole pixels, none below zero. `x` counts from the left in every language. */
export function viewPlace({ x, y, width, height, radius = 0 }: PageRect, containerWidth: number): ViewPlace {
  const whole = (value: number) => Math.max(0, Math.round(value));
  const rect = { x: whole(x), y: whole(y), width: whole(width), height: whole(height) };
  return { ...nativeBounds(rect, containerWidth, false), radius: whole(radius) };
}

/** The rectangle as the shell needs it. With `rtl`, the shell counts `x` from the right, unlike the page. */
export function nativeBounds(rect: Bounds, containerWidth: number, rtl: boolean): Bounds {
  return rtl ? { ...rect, x: Math.max(0, Math.round(containerWidth - rect.x - rect.width)) } : rect;
}
