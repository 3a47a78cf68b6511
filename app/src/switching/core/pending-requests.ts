// What a page still waits for. The browser doesn't tell of every request that it has ended.
import type { Crawl } from './crawl-record.ts';
import { isStream, type NetworkEvidence, type NetworkRecord } from './network-evidence.ts';
import { page, type PageCalls } from './page-calls.ts';
import type { CompletedRequest } from './page/network.ts';
import { parseUrl } from './parse-url.ts';
import type { Seal } from './seal.ts';

/** Nobody reads an answer of which nothing more has come for so long. */
const UNREAD_MS = 2500;
/** What was once waited for in vain is given so long from then on: the same address may answer other questions. */
const ENDLESS_MS = 4000;

const HOLDING = ['XHR', 'Fetch', 'Document', 'Image', 'Font', 'Stylesheet'];

/** No value, secret or record's id is in it. */
function diagnosticEndpoint(address: string): string {
  const url = parseUrl(address);
  if (!url) return 'unavailable';
  const plain = (segment: string) => (!segment || /^[a-z][a-z_-]{0,31}$/i.test(segment) ? segment : '{id}');
  return (url.origin + url.pathname.split('/').map(plain).join('/')).slice(0, 240);
}

/** For whoever asks later why a page didn't settle. */
export const toldOf = (one: NetworkRecord, now: number) => ({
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
  /** Addresses whose requests may stay open for ever, as where an application waits for its news. */
  const endless = new Set<string>();

  function holds(one: NetworkRecord): boolean {
    const now = Date.now();
    // a page that only wants to tell its server something never reads the answer, and so that never ends
    const isUnread = one.resource_type === 'Fetch' && now - (one.heard ?? now) > UNREAD_MS;
    const isEndless = endless.has(diagnosticEndpoint(one.url)) && now - one.started > ENDLESS_MS;
    return HOLDING.includes(one.resource_type) && !isStream(one) && !isUnread && !isEndless;
  }
  const holding = () => [...network.inFlight.values()].filter(holds);

  /** A document that stands there whole, though nobody told that its request had ended. */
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

  /** Never by age or silence: only the browser's own timing proves that a request has ended. */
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

  /** What holds the page up, and a text that changes with every start and end. */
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
    /** Nobody waits as long for them again. */
    forgetHolding() {
      for (const { url } of holding()) endless.add(diagnosticEndpoint(url));
    },
    retireDocuments,
    retireCompleted,
    underWay,
  };
}
