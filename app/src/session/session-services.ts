/** What runs only while somebody is signed in, and the order in which the session changes. */
import { withBusiness } from '../platform/business-scope.ts';

/** Why the services stop: the owner leaves, or a new session is about to replace this one. */
export type StopReason = 'signed_out' | 'signing_in';

export interface SessionService {
  start(): void;
  /** The next service stops once this one has. */
  stop(reason: StopReason): void | Promise<void>;
}

const services: SessionService[] = [];
let running = false;
let lastChange: Promise<unknown> = Promise.resolve();

/** Services start and stop in the order in which they were added. */
export function addSessionService(service: SessionService) {
  services.push(service);
}

/** Changes nothing while they run. */
export function startServices() {
  if (running) return;
  running = true;
  // Timers keep the business of the call that started them, and a service outlives its call.
  withBusiness('', () => services.forEach((service) => service.start()));
}

/** One that fails to stop doesn't keep the others running; its failure is passed on in the end. */
export async function stopServices(reason: StopReason) {
  running = false;
  const failures: unknown[] = [];
  for (const service of services) {
    try {
      await service.stop(reason);
    } catch (failure) {
      failures.push(failure);
    }
  }
  if (failures.length) throw failures[0];
}

/** Signing in, signing out and settling a confirmed account wait for each other: none sees another half done. */
export function changeSession<Result>(change: () => Promise<Result>): Promise<Result> {
  const result = lastChange.then(change);
  lastChange = result.catch(() => {});
  return result;
}
