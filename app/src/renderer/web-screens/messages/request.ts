import type { Route } from '../../../shared/platform-path.ts';
import type { Method } from '../../../shared/records/screen.ts';

/** Calls the platform and returns the answer's JSON. Errors have a message for the owner. */
export type Request = (
  path: Route,
  options?: {
    method?: Method;
    body?: object;
    headers?: Record<string, string>;
  },
) => Promise<unknown>;
