import type { Calls, Manager } from './routes.ts';

/** The agent that the owner talks to. Asked for once; opening the screen again asks anew. */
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
