import type { Buckets } from '../records.ts';

/** The rates at which somebody worked, lowest first. Each becomes a column. */
export const rateBuckets = (all: Buckets[]): string[] =>
  [
    ...new Set(all.flatMap((buckets) => Object.keys(buckets).filter((rate) => (buckets[rate] ?? 0) > 0))),
  ].sort((one, other) => Number(one) - Number(other));

export const sumOf = (values: Iterable<number | undefined>) => {
  let sum = 0;
  for (const value of values) sum += value ?? 0;
  return sum;
};
