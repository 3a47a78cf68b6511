import { availableParallelism, loadavg } from 'node:os';

/**
 * A journey's browser keeps two cores busy. Cores that others use don't count, but in CI nobody else does, whatever was
 * done just before. QV_TEST_WORKERS says it outright.
 */
export function testWorkers() {
  const cores = availableParallelism();
  const most = Math.max(1, Math.floor(cores / 2));
  const free = process.env.CI ? most : Math.round((cores - loadavg()[0]) / 2);
  return parseInt(process.env.QV_TEST_WORKERS) || Math.min(most, Math.max(2, free));
}
