// Finds the requests for which a page still waits. The browser's events aren't enough: for some requests, they never
// report the end.
import type { Crawl } from './crawl-record.ts';
import { isStream, type NetworkEvidence, type NetworkRecord } from './network-evidence.ts';
import { page, type PageCalls } from './page-calls.ts';
import type { CompletedRequest } from './page/network.ts';
import { parseUrl } from './parse-url.ts';
import type { Seal } from './seal.ts';

/** If no more data of an answer has arrived for this long, it is assumed that the page doesn't read the answer. */
const UNREAD_MS = 2500;
/** If a request to an address has never ended, later requests to the same address are waited for only this long. */
const ENDLESS_MS = 4000;

const HOLDING = ['XHR', 'Fetch', 'Document', 'Image', 'Font', 'Stylesheet'];

/** The address of a request as it may appear in reports: without values, secrets and ids. */
function diagnosticEndpoint(address: string): string {
  const url = parseUrl(address);
  if (!url) return 'unavailable';
  const plain = (segment: string) => (!segment || /^[a-z][a-z_-]{0,31}$/i.test(segment) ? segment : '{id}');
  return (url.origin + url.pathname.split('/').map(plain).join('/')).slice(0, 240);
}

/** Facts about a request that hasn't ended, which explain later why a page didn't settle. */
export const requestFacts = (one: NetworkRecord, now: number) => ({
  endpoint: diagnosticEndpoint(one.url),
  method: one.method,
  type: one.resource_type,
  status: one.status ?? null,
  content_type: (one.content_type ?? '').slice(0, 80),
  age_ms: Math.max(0, now - one.started),
  timing_ambiguous: one.timing_ambiguous ?? false,
});

export function makePendingRequests(
  crawl: Crawl,
  { execAllFrames }: PageCalls,
  network: NetworkEvidence,
  seal: Seal,
  isLoaded: () => Promise<boolean>,
) {
  /** Addresses whose requests may never end, because the application waits there for news from its server. */
  const endless = new Set<string>();

  function holds(one: NetworkRecord): boolean {
    const now = Date.now();
    // if the page doesn't read an answer, the browser never reports the end of the request
    const isUnread = one.resource_type === 'Fetch' && now - (one.heard ?? now) > UNREAD_MS;
    const isEndless = endless.has(diagnosticEndpoint(one.url)) && now - one.started > ENDLESS_MS;
    return HOLDING.includes(one.resource_type) && !isStream(one) && !isUnread && !isEndless;
  }
  const holding = () => [...network.inFlight.values()].filter(holds);

  /** Marks requests for documents that have loaded as ended, if the browser hasn't reported their end. */
  async function retireDocuments() {
    const ended = [...network.inFlight].filter(
      ([, one]) => one.resource_type === 'Document' && (one.status ?? 0) >= 200,
    );
    if (!ended.length || !(await isLoaded())) return;
    for (const [id, record] of ended) {
      network.finish(id, record);
      const headers = record.response_headers ?? {};
      network.keep({
        ...record,
        response: { headers, body_unavailable: 'document-completed-without-finish-event' },
      });
      crawl.count('documentLoadsRecovered');
    }
  }

  /**
   * Marks requests as ended if the browser's own timing shows that they are complete. Their age alone wouldn't show it,
   * since slow requests run long.
   */
  async function retireCompleted() {
    const isOpen = ({ resource_type, status = 200, started_at, timing_ambiguous }: NetworkRecord) =>
      /^(?:XHR|Fetch)$/.test(resource_type) &&
      status >= 200 &&
      status <= 299 &&
      started_at > 0 &&
      !timing_ambiguous;
    const open = [...network.inFlight].filter(([, one]) => isOpen(one)).slice(0, 80);
    if (!open.length) return;
    const candidates = open.map(([requestId, { url, started_at: startedAt, status = 0 }]) => ({
      ...{ requestId, url, startedAt, status },
    }));
    const frames = await execAllFrames(page.swCompletedNetworkRequests, [candidates, true]).catch(() => []);
    const answers = frames.flatMap(({ result }) => (result ?? []) as CompletedRequest[]);
    for (const [id, before] of open) {
      const [answer, ...others] = answers.filter(({ requestId }) => requestId === id);
      const record = network.inFlight.get(id);
      if (!answer || others.length || record !== before || !isOpen(record)) continue;
      if (!record.status) {
        Object.assign(record, { status: answer.status, content_type: answer.contentType });
        record.response_metadata_source = 'resource-timing';
      }
      network.hear('Network.loadingFinished', { requestId: id });
      crawl.count('networkLoadsRecovered');
    }
  }

  /** The requests that keep the page from settling, and a text that changes whenever a request starts or ends. */
  async function underWay() {
    if (seal.isAttached())
      return { pending: holding(), count: holding().length, version: String(network.version) };
    const frames = await execAllFrames(page.swNetworkReadiness, [], 'MAIN');
    const count = frames.reduce((sum, { result }) => sum + (result?.pending ?? 0), 0);
    return {
      pending: [],
      count,
      version: JSON.stringify(frames.map(({ frameId, result }) => [frameId, result?.version])),
    };
  }

  return {
    holding,
    /**
     * Call this if the page never settled: requests to the addresses that kept it busy are awaited only briefly from
     * then on.
     */
    forgetHolding() {
      for (const { url } of holding()) endless.add(diagnosticEndpoint(url));
    },
    retireDocuments,
    retireCompleted,
    underWay,
  };
}
