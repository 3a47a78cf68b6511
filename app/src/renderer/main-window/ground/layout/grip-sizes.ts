export type Edge = 'start' | 'end' | 'bottom';

export interface Limits {
  min: number;
  max: number;
}

/** Whole pixels. Where the room is smaller than the least size, the least size wins. */
export function clampSize(size: number, { min, max }: Limits): number {
  return Math.round(Math.max(min, Math.min(size, max)));
}

/** What a move of one pixel to the right, or down, does to the size. */
export function growsBy(edge: Edge, rightToLeft: boolean): 1 | -1 {
  return edge === 'bottom' || (edge === 'end') !== rightToLeft ? 1 : -1;
}
