/** One row of the bench: what was measured, and its mark, the largest or smallest value that is good enough. */
export interface Figure {
  name: string;
  unit: string;
  value: number;
  /** The value that the mark is derived from, measured in the same run. */
  beside?: number;
  mark: { atMost: number } | { atLeast: number };
}

/** The value that the fraction `part` of all values don't exceed: 0.5 for the median. */
export function share(part: number, values: number[]): number {
  return [...values].sort((a, b) => a - b)[Math.ceil(part * values.length) - 1]!;
}

export const median = (values: number[]) => share(0.5, values);

/** Allows at most `factor` times the value `beside`. */
export const times = (factor: number, beside: number) => ({ beside, mark: { atMost: factor * beside } });
