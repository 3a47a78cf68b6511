import { availableParallelism, loadavg } from 'node:os';

/**
 * How many journeys run side by side. Each keeps two cores busy, of those that no other program uses; in CI all are
 * free. QV_TEST_WORKERS sets the number outright.
 */
export function testWorkers() {
  const cores = availableParallelism();
  const most = Math.max(1, Math.floor(cores / 2));
  const free = process.env.CI ? most : Math.round((cores - loadavg()[0]) / 2);
  return parseInt(process.env.QV_TEST_WORKERS) || Math.min(most, Math.max(2, free));
}
