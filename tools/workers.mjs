import { availableParallelism, loadavg } from 'node:os';

/**
 * How many journeys (tests that use the whole app) run side by side: one for every two cores that no other program
 * uses. In CI all cores count as free. QV_TEST_WORKERS sets another number.
 */
export function testWorkers() {
  const cores = availableParallelism();
  const most = Math.max(1, Math.floor(cores / 2));
  const free = process.env.CI ? most : Math.round((cores - loadavg()[0]) / 2);
  return parseInt(process.env.QV_TEST_WORKERS) || Math.min(most, Math.max(2, free));
}
