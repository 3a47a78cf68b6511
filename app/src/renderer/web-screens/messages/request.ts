import type { Route } from '../../../shared/platform-path.ts';

/** Answers the JSON, and fails with a sentence for the owner. */
export type Request = (
  path: Route,
  options?: {
    method?: 'GET' | 'POST' | 'PUT' | 'PATCH' | 'DELETE';
    body?: object;
    headers?: Record<string, string>;
  },
) => Promise<unknown>;
