// Decides which requests the captured application may send. `barrier.ts` asks this in our own page, which shows the
// application, and `source-window.ts` for the whole browser, which also sends the requests of workers. Applies the
// rules of `core/seal-rules.ts`, and adds others, such as for requests whose body couldn't be read.
import { methodOverride } from '../shared/method-override.ts';
import type { isStaticResource, requestGuard, RequestDecision, SealRequest } from './core/seal-rules.ts';

export interface SealRules {
  requestGuard: typeof requestGuard;
  isStaticResource: typeof isStaticResource;
}

export function sourceRequestDecision(
  rules: SealRules,
  origin: string,
  request: SealRequest,
): RequestDecision {
  try {
    // only files such as scripts, styles, fonts and pictures may come from another server
    if (new URL(request.url).origin !== origin && !rules.isStaticResource(request))
      return { allow: false, reason: 'foreign-source' };
    // the body that can't be read may be a query that only reads, so the caller has to decide
    if (request.bodyKnown === false && request.method === 'POST' && !request.methodOverride)
      return { allow: null, reason: 'body-unavailable' };
    return rules.requestGuard(request, { sealed: true });
  } catch {
    return { allow: false, reason: 'invalid-request' };
  }
}

interface ObservedRequest {
  method: string;
  url: string;
  headers: Record<string, string>;
  postData?: string;
  hasPostData?: boolean;
}

export const observedRequest = (request: ObservedRequest, resourceType?: string): SealRequest => ({
  method: request.method,
  url: request.url,
  resourceType,
  body: request.postData ?? '',
  bodyKnown: !request.hasPostData || typeof request.postData === 'string',
  methodOverride: methodOverride(Object.entries(request.headers)),
});
