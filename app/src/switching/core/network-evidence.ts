// Records all requests of the captured application, each with the screen and the control that caused it.
import { messageOf } from '../../shared/error-mark.ts';
import { withoutFragment } from '../../shared/web-address.ts';
import { endsScreen, pause, type Crawl } from './crawl-record.ts';
import type { CaptureClient } from './client.ts';
import type { CaptureHost, Fields } from './host.ts';
import { page, type PageCalls } from './page-calls.ts';
import type { Report } from './report.ts';
import { withoutWords } from './known-secrets.ts';

/** The control that was clicked and so causes the requests. */
export interface Trigger {
  label: string;
  kind: string;
  selector?: string;
  swid?: number;
  formKey?: string;
  grid?: number;
  in_overlay?: boolean;
  from_filled_form?: boolean;
}

export interface NetworkRecord {
  kind: string;
  method: string;
  url: string;
  request: Fields;
  resource_type: string;
  started: number;
  /** When the request began, in milliseconds since 1970 by the browser's clock; 0 if unknown. */
  started_at: number;
  timing_ambiguous?: boolean;
  trigger?: Trigger;
  /** When the latest part of the answer arrived, in milliseconds since 1970 by the app's own clock. */
  heard?: number;
  status?: number;
  content_type?: string;
  response_headers?: Record<string, string>;
  response?: Fields;
  response_metadata_source?: string;
}

const LONGEST_ARRIVAL_MS = 400;
const RECORDED = ['XHR', 'Fetch', 'Document', 'EventSource'];
const KEPT_HEADERS = (
  'server x-powered-by x-aspnet-version x-aspnetmvc-version cache-control x-frame-options content-security-policy ' +
  'x-request-id x-tenant-id x-api-version x-runtime via x-generator'
).split(' ');
const DRAWN_WITH = /\.(?:png|jpe?g|gif|webp|svg|woff2?|ttf|css|ico)(?:\?|$)/i;

export const headerNames = (headers: Record<string, string> = {}, most = 25) =>
  Object.keys(headers)
    .filter((name) => !name.startsWith(':') && name.toLowerCase() !== 'cookie')
    .slice(0, most);

function headerOf(headers: Record<string, string> = {}, name: string): string {
  const found = Object.entries(headers).find(([key]) => key.toLowerCase() === name);
  return String(found?.[1] ?? '');
}

function keptHeaders(headers: Record<string, string> = {}) {
  const kept = KEPT_HEADERS.map((name) => [name, headerOf(headers, name).slice(0, 120)]);
  const cookies = headerOf(headers, 'set-cookie').split(/[,\n](?=\s*[^;,=\s]+=)/);
  const names = cookies.map((one) => one.split('=')[0]!.trim()).filter(Boolean);
  if (names.length) kept.push(['set-cookie', names.slice(0, 10).join(',')]);
  return Object.fromEntries(kept.filter(([, value]) => value)) as Record<string, string>;
}

export const isStream = ({ resource_type, content_type = '' }: NetworkRecord) =>
  resource_type === 'EventSource' || /text\/event-stream/i.test(content_type);

/** An event about a request, as the browser's DevTools protocol sends it. */
interface NetworkEvent {
  requestId: string;
  type?: string;
  wallTime?: number;
  request?: { url: string; method: string; headers: Record<string, string>; postData?: string };
  response?: {
    url: string;
    status: number;
    mimeType: string;
    headers: Record<string, string>;
    payloadData?: string;
  };
  errorText?: string;
  canceled?: boolean;
  blockedByHost?: boolean;
  blockedBySeal?: boolean;
  url?: string;
}

export type NetworkEvidence = ReturnType<typeof makeNetworkEvidence>;

export function makeNetworkEvidence(
  crawl: Crawl,
  host: CaptureHost,
  client: CaptureClient,
  report: Report,
  calls: PageCalls,
  debug: { isAttached(): boolean },
) {
  const inFlight = new Map<string, NetworkRecord>();
  const sockets = new Map<string, { url: string; frames: object[]; opened: number }>();
  let starts: { id: string; url: string; at: number }[] = [];
  let buffer: NetworkRecord[] = [];
  let documentStatus = new Map<string, number>();
  let bodiesAwaited = 0;

  const network = {
    inFlight,
    /** A number that changes whenever a request starts or ends, so that no request is missed between two checks. */
    version: 0,
    /** The names of the cookies that the server's answers have set. */
    cookiesAnswered: new Set<string>(),
    /** The control that was clicked last, which is stored with every request that begins now. */
    trigger: undefined as Trigger | undefined,
    statusOf: (url: string) => documentStatus.get(withoutFragment(url)) ?? 0,
    forgetDocuments: () => void (documentStatus = new Map()),
    reset() {
      inFlight.clear();
      starts = [];
      network.version++;
    },
    finish(id: string, record: NetworkRecord) {
      inFlight.delete(id);
      if (!isStream(record)) network.version++;
    },
    keep(record: NetworkRecord) {
      if (buffer.length < 800) return void buffer.push(record);
      report.warn('network_buffer_limit');
      crawl.count('networkUnconfirmed');
    },
    /** Hides in `value` the present page's secrets that are ordinary words, since submitting a form sends these too. */
    withoutPageWords: <Value>(value: Value) => withoutWords(value, calls.words),
    hear,
    drain,
    upload,
  };

  function begin({ requestId, request, type = '', wallTime = 0 }: NetworkEvent) {
    if (!request || !RECORDED.includes(type)) return;
    const { url, method, headers, postData = '' } = request;
    const started_at = wallTime * 1000;
    const alike = starts.filter(
      (one) => started_at && one.url === url && Math.abs(one.at - started_at) <= 10,
    );
    for (const { id } of alike) {
      const other = inFlight.get(id);
      if (other) other.timing_ambiguous = true;
    }
    inFlight.set(requestId, {
      kind: 'cdp',
      method,
      url,
      request: {
        body: postData.slice(0, /graphql/i.test(url) ? 16_000 : 4000),
        header_names: headerNames(headers),
        auth_scheme: headerOf(headers, 'authorization').trim().split(/\s/)[0] ?? '',
        content_type: headerOf(headers, 'content-type').slice(0, 80),
      },
      resource_type: type,
      started: Date.now(),
      started_at,
      timing_ambiguous: alike.length > 0,
      trigger: network.trigger,
    });
    starts.push({ id: requestId, url, at: started_at });
    if (starts.length > 4096) starts.shift();
    if (type !== 'EventSource') network.version++;
  }

  function answered({ requestId, response }: NetworkEvent) {
    const record = inFlight.get(requestId);
    if (!record || !response) return;
    record.heard = Date.now();
    record.status = response.status;
    record.content_type = response.mimeType || headerOf(response.headers, 'content-type');
    record.response_headers = keptHeaders(response.headers);
    if (record.resource_type === 'Document') documentStatus.set(withoutFragment(record.url), response.status);
    if (response.status >= 400) countFailure(response.status);
  }

  function noteCookies(headers: Record<string, string>) {
    for (const one of headerOf(headers, 'set-cookie').split('\n'))
      if (one) network.cookiesAnswered.add(one.split('=')[0]!.trim());
  }

  function countFailure(status: number) {
    report.warn(`source_http_${status}`);
    crawl.count('sourceHttpErrors');
  }

  async function finished({ requestId }: NetworkEvent) {
    const record = inFlight.get(requestId);
    if (!record) return;
    network.finish(requestId, record);
    const type = record.content_type ?? '';
    const headers = record.response_headers ?? {};
    if (!/json|text|xml|javascript/i.test(type) || isStream(record) || buffer.length >= 500) {
      const isInferred = record.response_metadata_source === 'resource-timing';
      return network.keep({
        ...record,
        response: isInferred ? { body_unavailable: 'response-metadata-unavailable' } : {},
      });
    }
    bodiesAwaited++;
    try {
      const { tabId } = crawl.now;
      const answer = await host.debugger.sendCommand({ tabId: tabId! }, 'Network.getResponseBody', {
        requestId,
      });
      const text = answer['base64Encoded'] ? '' : String(answer['body'] ?? '');
      network.keep({ ...record, response: { ...sampleOf(text, type), headers } });
    } catch {
      network.keep({ ...record, response: { headers } });
    } finally {
      bodiesAwaited--;
    }
  }

  function sampleOf(text: string, type: string): Fields {
    if (/json/i.test(type) || /^\s*[[{]/.test(text)) {
      try {
        return { json: JSON.parse(text.slice(0, 200_000)) as unknown };
      } catch {
        // the text isn't JSON after all
      }
    }
    return { text: text.slice(0, 2000) };
  }

  function failed(event: NetworkEvent) {
    const { requestId, errorText = '', canceled, blockedByHost, blockedBySeal } = event;
    const record = inFlight.get(requestId);
    if (record) network.finish(requestId, record);
    if (blockedByHost || blockedBySeal) crawl.count('blockedLoadsReconciled');
    if (canceled || /ERR_ABORTED|ERR_BLOCKED_BY_CLIENT/.test(errorText) || !record) return;
    report.warn('source_request_failed');
    network.keep({ ...record, response: { error: errorText.slice(0, 120) || 'request_failed' } });
  }

  function hearSocket(event: string, { requestId, url = '', response }: NetworkEvent) {
    const socket = sockets.get(requestId);
    if (event === 'Network.webSocketCreated') sockets.set(requestId, { url, frames: [], opened: Date.now() });
    else if (event === 'Network.webSocketClosed') {
      sockets.delete(requestId);
      if (socket) keepFrames(socket);
    } else if (socket && /Frame(?:Sent|Received)$/.test(event) && socket.frames.length < 80) {
      const dir = event.endsWith('Sent') ? 'out' : 'in';
      const data = String(response?.payloadData ?? '').slice(0, 2000);
      socket.frames.push({ dir, data, at: Date.now() - socket.opened });
    }
  }

  function keepFrames(socket: { url: string; frames: object[] }) {
    const frames = socket.frames.splice(0);
    if (!frames.length) return;
    network.keep({
      kind: 'websocket',
      method: 'WS',
      url: socket.url,
      request: {},
      resource_type: 'WebSocket',
      started: Date.now(),
      started_at: 0,
      status: 101,
      content_type: 'websocket',
      response: { frames },
    });
  }

  function hear(event: string, values: Fields) {
    const given = values as unknown as NetworkEvent;
    if (event === 'Network.requestWillBeSent') begin(given);
    else if (event === 'Network.responseReceived') answered(given);
    else if (event === 'Network.dataReceived') {
      const record = inFlight.get(given.requestId);
      if (record) record.heard = Date.now();
    } else if (event === 'Network.responseReceivedExtraInfo')
      noteCookies(values['headers'] as Record<string, string>);
    else if (event === 'Network.loadingFinished') void finished(given);
    else if (event === 'Network.loadingFailed') failed(given);
    else if (event.startsWith('Network.webSocket') && crawl.record?.settings.websockets)
      hearSocket(event, given);
  }

  /** The requests that `nethook.ts` has recorded inside the page. Used if no debugger is attached. */
  async function fromPage(): Promise<NetworkRecord[]> {
    const frames = await calls.execAllFrames(page.swDrainNetHook, [], 'MAIN').catch((failure: unknown) => {
      if (endsScreen(failure)) throw failure;
      return [];
    });
    return frames.flatMap(({ result }) =>
      (result ?? []).flatMap((record) => {
        if (record.dropped) {
          report.warn('network_buffer_limit');
          crawl.count('networkUnconfirmed', record.dropped);
          return [];
        }
        if ((record.status ?? 0) >= 400) countFailure(record.status!);
        return [{ ...record, resource_type: record.kind } as unknown as NetworkRecord];
      }),
    );
  }

  async function drain(screenId: string, trigger?: Trigger): Promise<number> {
    // waits a moment for answers that are still arriving, because they belong to this screen
    const isArriving = () =>
      !debug.isAttached() || bodiesAwaited > 0 || [...inFlight.values()].some((one) => !isStream(one));
    for (let waited = 0; isArriving() && waited < LONGEST_ARRIVAL_MS; waited += 50) await pause(50);
    for (const socket of sockets.values()) keepFrames(socket);
    await calls.coverSecrets().catch(() => {}); // the page may have been closed
    const records = debug.isAttached() ? buffer.splice(0) : await fromPage();
    const samples = records
      .filter(({ url }) => url && !DRAWN_WITH.test(url))
      .map((record) => {
        // only the debugger's records name the control that had been clicked when the request began
        const from = record.kind === 'cdp' ? record.trigger : trigger;
        const source = record.response_metadata_source;
        return {
          screen_id: screenId,
          method: record.method,
          url: record.url,
          status: record.status ?? 0,
          resource_type: record.resource_type,
          content_type: record.content_type ?? '',
          request: { ...record.request, ...(from && { trigger: from }) },
          response: { ...record.response, ...(source && { metadata_source: source }) },
        };
      });
    if (!samples.length) return 0;
    for (let at = 0; at < samples.length; at += 200)
      await upload(network.withoutPageWords(samples.slice(at, at + 200)));
    await crawl.save();
    return samples.length;
  }

  /** Uploads records of requests. A failed upload isn't repeated, since the platform might store the records twice. */
  async function upload(batch: object[]) {
    let stored = 0;
    try {
      const answer = await client.uploadNetwork(crawl.now.captureId, batch);
      if (Number.isInteger(answer.stored)) stored = Math.min(batch.length, Math.max(0, answer.stored!));
    } catch (failure) {
      crawl.lastError = `network upload: ${messageOf(failure)}`;
    }
    crawl.count('network', stored);
    if (stored === batch.length) return;
    crawl.count('errors');
    crawl.count('networkUnconfirmed', batch.length - stored);
    report.warn('network_upload_unconfirmed');
  }

  return network;
}
