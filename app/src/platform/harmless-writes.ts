/** What is posted and may be posted again without a word: it changes nothing that the owner would find twice. */
import { isRoute } from '../shared/platform-path.ts';

/** The app's own loops know by themselves what was done. */
const OWN_LOOPS = ['/api/desktop/', '/api/switching/'];

/** These only read, reckon, sign in or tell the platform what was seen. A test holds each against the routes in use. */
export const HARMLESS_ROUTES = [
  '/api/agents/core/live-ticket',
  '/api/agents/manager',
  '/api/agents/{agent}/runs/{run}/context-ack',
  '/api/auth/billing/checkout',
  '/api/auth/billing/credit-checkout',
  '/api/auth/billing/portal',
  '/api/auth/billing/track',
  '/api/auth/language',
  '/api/auth/login',
  '/api/auth/logout',
  '/api/domain-purchases/search',
  '/api/kb/notebooks/{notebook}/access-ping',
  '/api/kb/notebooks/{notebook}/documents/duplicate-check',
  '/api/kb/notebooks/{notebook}/query',
  '/api/voice/log',
];

export const isHarmless = (path: string) =>
  OWN_LOOPS.some((start) => path.startsWith(start)) || HARMLESS_ROUTES.some((named) => isRoute(named, path));
