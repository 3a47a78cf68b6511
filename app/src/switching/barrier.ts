// Checks each request of the captured application: the web application that the owner wants to have rebuilt, and whose
// screens are being saved. Runs in our own page, which shows the application inside itself.
import { methodOverride } from '../shared/method-override.ts';
import { isStaticResource, requestGuard, type SealRequest } from './core/seal-rules.ts';
import type { RefusedRequest } from './refused-request.ts';
import { sourceRequestDecision } from './request-policy.ts';

export interface BarrierRule {
  origin: string;
  /** The only address that isn't checked here. A request to it tests whether `page-session.ts` stops requests too. */
  canary: string;
  /** Whether a form is being filled with test values at the moment. No request may send these. */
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

/** The body as text. Empty if the body contains a file, is too long or isn't known. */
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
  // the browser reports each request a second time, with its headers but without its body; everything else was checked
  // the first time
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
