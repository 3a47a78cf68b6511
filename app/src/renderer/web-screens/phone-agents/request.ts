// Sends all requests of this screen.
import { parsed } from '../../../shared/json-text.ts';
import { route, type Route } from '../../../shared/platform-path.ts';
import type { Method } from '../../../shared/records/screen.ts';
import { isWebPage } from '../../../shared/web-page.ts';
import { asList, asRecord, asText, texts, unansweredText } from '../../screens/host/index.ts';
import { isUnsure } from '../../shared/unanswered.ts';
import { platformFetch } from '../runtime/index.ts';

export interface RequestOptions {
  method?: Method;
  /** A record that is sent as JSON. */
  body?: object;
  headers?: Record<string, string>;
  signal?: AbortSignal;
  timeoutMs?: number;
  business?: string;
  /** The name of a large field that comes compressed in the answer's lists. `unpacked` turns it back into its value. */
  pack?: string;
}

/** Why a request failed. `phoneErrorText` turns it into a sentence. */
export class PhoneError extends Error {
  readonly code: string;
  /** 0 when no answer came. */
  readonly status: number;
  /** As the platform sent it: a text, a record with a `code`, or a list. */
  readonly detail: unknown;

  constructor(code: string, status = 0, detail?: unknown) {
    super(code);
    this.code = code;
    this.status = status;
    this.detail = detail;
  }
}

/** Returns the JSON of a successful answer, or an empty record if it has none. */
async function phoneApiRequest(path: Route, options: RequestOptions = {}): Promise<unknown> {
  const { method, body, headers, signal, timeoutMs, business, pack } = options;
  const answer = await platformFetch(path, {
    method,
    signal,
    timeoutMs,
    business,
    pack,
    headers: { 'Content-Type': 'application/json', ...headers },
    body: body && JSON.stringify(body),
  }).catch((failure: unknown) => {
    throw signal?.aborted ? failure : new PhoneError(unansweredText(failure)?.code ?? 'network');
  });
  const text = await answer.text();
  if (answer.ok && isWebPage(text)) throw new PhoneError('network');
  const data = parsed(text, {});
  if (answer.ok) return data;
  const { detail } = asRecord(data);
  const code = asText(detail) || asText(asRecord(detail).code) || `http_${answer.status}`;
  throw new PhoneError(code, answer.status, detail);
}

const under = (family: string) => (path: Route | '', options?: RequestOptions) =>
  phoneApiRequest(`${family}${path}` as Route, options);

export const VOICE_FLOWS = '/api/voice-flows';
/** For example ``voiceFlowsRequest(route`/profiles/${id}`)``. */
export const voiceFlowsRequest = under(VOICE_FLOWS);
export const voiceCampaignsRequest = under('/api/voice-campaigns');
export const voiceCallsRequest = under('/api/voice-calls');

export interface BusinessRow {
  id: string;
  name: string;
}

const readBusiness = (value: unknown): BusinessRow => texts(value, 'id', 'name');

async function businessesRequest(body?: object) {
  try {
    return await phoneApiRequest(route`/api/agents/businesses`, {
      method: body ? 'POST' : 'GET',
      body,
      business: '',
    });
  } catch (failure) {
    throw isUnsure(failure) ? failure : new PhoneError('business_unavailable');
  }
}

export const businesses = {
  list: async () => asList(asRecord(await businessesRequest()).businesses).map(readBusiness),
  create: async (name: string) => readBusiness(await businessesRequest({ name })),
};
