import { availableParallelism, loadavg } from 'node:os';

/** A journey's browser keeps two cores busy. Cores that others use don't count; QV_TEST_WORKERS says it outright. */
export function testWorkers() {
  const cores = availableParallelism();
  const most = Math.max(1, Math.floor(cores / 2));
  const free = Math.round((cores - loadavg()[0]) / 2);
  return parseInt(process.env.QV_TEST_WORKERS) || Math.min(most, Math.max(2, free));
}
