import type { Route } from '../../../shared/platform-path.ts';
import type { Method } from '../../../shared/records/screen.ts';

/** Answers the JSON, and fails with a sentence for the owner. */
export type Request = (
  path: Route,
  options?: {
    method?: Method;
    body?: object;
    headers?: Record<string, string>;
  },
) => Promise<unknown>;
