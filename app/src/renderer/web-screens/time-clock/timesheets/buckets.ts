import type { Buckets } from '../records.ts';

/** The rates at which someone worked, lowest first: the columns of a table. */
export const rateBuckets = (all: Buckets[]): string[] =>
  [
    ...new Set(all.flatMap((buckets) => Object.keys(buckets).filter((rate) => (buckets[rate] ?? 0) > 0))),
  ].sort((one, other) => Number(one) - Number(other));

export const sumOf = (values: Iterable<number | undefined>) => {
  let sum = 0;
  for (const value of values) sum += value ?? 0;
  return sum;
};
