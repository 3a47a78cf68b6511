// Runs in the window's page of a capture, where each request of the captured application is judged before it leaves.
import { methodOverride } from '../shared/method-override.ts';
import { isStaticResource, requestGuard, type SealRequest } from './core/seal-rules.ts';
import type { RefusedRequest } from './refused-request.ts';
import { sourceRequestDecision } from './request-policy.ts';

export interface BarrierRule {
  origin: string;
  /** The one address that may pass here unjudged: the next layer refuses it, and so proves that it stands. */
  canary: string;
  /** A form of the page holds values that no request may carry away. */
  filling: boolean;
}

interface ElementRequest {
  url: string;
  method: string;
  type: string;
  body?: { raw?: { bytes?: ArrayBuffer }[]; formData?: Record<string, string[]>; error?: string };
  headers?: Headers;
}

const MOST_BYTES = 262_144;

/** Empty when it holds a file, is too long or wasn't told. */
function textOf({ raw, formData }: NonNullable<ElementRequest['body']> = {}): string {
  if (formData) {
    const pairs = Object.entries(formData).flatMap(([name, values]) =>
      [...values].map((value) => [name, value]),
    );
    return new URLSearchParams(pairs).toString();
  }
  const parts = [...(raw ?? [])].map(({ bytes }) => bytes);
  const size = parts.reduce((sum, bytes) => sum + (bytes?.byteLength ?? Infinity), 0);
  if (!size || size > MOST_BYTES) return '';
  const decoder = new TextDecoder();
  return parts.map((bytes) => decoder.decode(bytes, { stream: true })).join('') + decoder.decode();
}

function judgeRequest(rule: BarrierRule, request: ElementRequest): RefusedRequest | undefined {
  const { url, method, type, headers } = request;
  if (url === rule.canary && method === 'GET') return undefined;
  const body = textOf(request.body);
  const asked: SealRequest = { url, method, body, resourceType: type };
  const rules = {
    isStaticResource,
    requestGuard: (judged: SealRequest) => requestGuard(judged, { filling: rule.filling }),
  };
  // at the second step the body is gone, and all but the headers was judged
  const override = headers && methodOverride(headers);
  const decision = headers
    ? { allow: !override, reason: `method:${override?.toUpperCase()}`, contract: true }
    : sourceRequestDecision(rules, rule.origin, asked);
  if (decision.allow) return undefined;
  const { reason, contract = false } = decision;
  return {
    url,
    method,
    type,
    body: body.slice(0, 4000),
    headerNames: [...(headers?.keys() ?? [])],
    reason,
    contract,
  };
}

Object.assign(globalThis, { judgeRequest });
