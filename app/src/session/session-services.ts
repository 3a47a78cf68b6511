/** Services that run only while an owner is signed in, and a queue for changes of the session. */
import { withBusiness } from '../platform/business-scope.ts';

/** "signing_in": a new session is about to replace this one. */
type StopReason = 'signed_out' | 'signing_in';

export interface SessionService {
  start(): void;
  /** The next service is stopped only when this promise has resolved. */
  stop(reason: StopReason): void | Promise<void>;
}

const services: SessionService[] = [];
let running = false;
let lastChange: Promise<unknown> = Promise.resolve();

/** Adds a service. Services start and stop in the order in which they were added. */
export function addSessionService(service: SessionService) {
  services.push(service);
}

export function startServices() {
  if (running) return;
  running = true;
  // the services run for no business: their timers would otherwise keep the business of the present call for ever
  withBusiness('', () => services.forEach((service) => service.start()));
}

/** Stops all services, even if one fails. Throws the first error at the end. */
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

/** Runs changes of the session, such as sign-in and sign-out, one after the other. */
export function changeSession<Result>(change: () => Promise<Result>): Promise<Result> {
  const result = lastChange.then(change);
  lastChange = result.catch(() => {});
  return result;
}
