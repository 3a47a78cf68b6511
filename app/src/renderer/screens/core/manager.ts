import type { Calls, Manager } from './routes.ts';

/** Finds the agent that the owner talks to, once each time the screen opens. */
export function findManager(calls: Calls) {
  let manager: Manager | undefined;
  let failure: unknown;
  const found = calls.findManager().then(
    (one) => (manager = one),
    (why: unknown) => {
      failure = why;
      return undefined;
    },
  );
  return { now: () => manager, found, failure: () => failure };
}
