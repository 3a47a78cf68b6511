/** One row of the bench: what was measured, and its mark. */
export interface Figure {
  name: string;
  unit: string;
  value: number;
  /** What the mark is derived from, measured in the same run. */
  beside?: number;
  mark: { atMost: number } | { atLeast: number };
}

/** The value that this share of all values doesn't exceed. */
export function share(part: number, values: number[]): number {
  return [...values].sort((a, b) => a - b)[Math.ceil(part * values.length) - 1]!;
}

export const median = (values: number[]) => share(0.5, values);

/** A figure that may be so many times what it is compared with. */
export const times = (factor: number, beside: number) => ({ beside, mark: { atMost: factor * beside } });
