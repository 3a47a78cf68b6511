// Sends the requests of the audience screen and all marketing panels. Each request has an id, by which the platform's
// activity log matches it with the app's report of a lost answer.
import { useMemo } from 'react';
import { route, type Route } from '../../../shared/platform-path.ts';
import type { Method } from '../../../shared/records/screen.ts';
import { asList, asRecord, asText, unansweredText } from '../../screens/host/index.ts';
import { platformFetch, useI18n, useWhileShown, useScreen } from '../runtime/index.ts';
import {
  clientEventArea,
  flushClientEvents,
  queueClientEvent,
  type AudienceClientEvent,
} from './client-events.ts';

export interface RequestOptions {
  method?: Method;
  /** Records are sent as JSON, texts and forms as they are. */
  body?: object | string;
  headers?: Record<string, string>;
  signal?: AbortSignal;
  timeoutMs?: number;
}

/**
 * Returns the JSON of a successful answer. Otherwise throws an error whose message is one sentence in the screen's
 * language. If the platform refused, the error also has the HTTP `status`, and from the platform's answer its `detail`
 * and its untranslated sentence (`said`).
 */
export type Requester = (path: Route, options?: RequestOptions) => Promise<unknown>;

const REPORT_WAITS_MS = 5000;

async function postClientEvent(event: AudienceClientEvent): Promise<boolean> {
  const { ok } = await platformFetch(route`/api/audience/activity/client-events`, {
    method: 'ASK',
    headers: { 'Content-Type': 'application/json' },
    body: JSON.stringify(event),
    signal: AbortSignal.timeout(REPORT_WAITS_MS),
  });
  return ok;
}

/** An answer that isn't JSON counts as lost. Reports of lost answers are kept under `owner` until they can be sent. */
async function trackedRequest(
  path: Route,
  { method = 'GET', body, headers, signal, timeoutMs }: RequestOptions,
  business: string,
  owner: string,
) {
  const client_request_id = crypto.randomUUID();
  const isForm = body instanceof FormData;
  let phase: AudienceClientEvent['phase'] = 'network';
  try {
    const response = await platformFetch(path, {
      business,
      method,
      signal,
      timeoutMs,
      headers: {
        'X-QV-Client-Request-ID': client_request_id,
        ...(!isForm && { 'Content-Type': 'application/json' }),
        ...headers,
      },
      body: isForm || !body || typeof body === 'string' ? body : JSON.stringify(body),
    });
    phase = 'invalid_response';
    const data: unknown = response.status === 204 ? {} : await response.json();
    return { response, data };
  } catch (failure) {
    if (Object(failure).name === 'AbortError') phase = 'aborted';
    const event = { area: clientEventArea(path), phase, method, client_request_id };
    if (owner) queueClientEvent(owner, event);
    else void postClientEvent(event).catch(() => {});
    throw failure;
  }
}

/** The platform's own words for a refusal. */
export function platformErrorText(answer: unknown, fallback: string): string {
  const { detail, error } = asRecord(answer);
  const said = detail || error;
  if (Array.isArray(said))
    return (
      asList(said)
        .map((one) => asText(asRecord(one).msg))
        .filter(Boolean)
        .join('. ') || fallback
    );
  return asText(said).trim() ? asText(said) : fallback;
}

/** Returns a function for requests to "/api/" paths. It also tells the platform which requests got no usable answer. */
export function useRequester(): Requester {
  const { owner, business, signal: left } = useScreen();
  const { say, localizeError } = useI18n();

  const { request, flush } = useMemo(() => {
    const flush = () => void (left.aborted || flushClientEvents(owner, postClientEvent));

    const request: Requester = async (path, options = {}) => {
      flush();
      const { response, data } = await trackedRequest(path, options, business, owner).catch(
        (failure: unknown) => {
          flush();
          if (Object(failure).name === 'AbortError') throw failure;
          const { code, text = say('Couldn’t reach Zevovozo. Check your connection and try again.') } =
            unansweredText(failure) ?? {};
          throw Object.assign(new Error(text), { code });
        },
      );
      const refusal = say('That didn’t work. Try again.');
      // what a server says about its own failure (5xx) doesn't help the owner
      const why = response.status < 500 ? platformErrorText(data, refusal) : refusal;
      if (!response.ok)
        throw Object.assign(new Error(localizeError(why)), {
          ...{ status: response.status, said: why },
          detail: asRecord(data).detail,
        });
      return data;
    };
    return { request, flush };
  }, [owner, business, left, say]);

  useWhileShown(
    ({ listen }) => {
      flush();
      listen(window, 'online', flush);
    },
    [flush],
  );
  return request;
}
