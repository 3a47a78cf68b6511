export type Edge = 'start' | 'end' | 'bottom';

export interface Limits {
  min: number;
  max: number;
}

/** The size within the limits, in whole pixels. If they contradict each other, `min` wins. */
export function clampSize(size: number, { min, max }: Limits): number {
  return Math.round(Math.max(min, Math.min(size, max)));
}

/** Returns 1 if the element grows when the edge is moved to the right or down, and -1 if the element shrinks. */
export function growsBy(edge: Edge, rightToLeft: boolean): 1 | -1 {
  return edge === 'bottom' || (edge === 'end') !== rightToLeft ? 1 : -1;
}
