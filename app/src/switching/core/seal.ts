// Intercepts the requests of the captured page while the crawler clicks controls, and records which control caused each
// request. From "Start" on, the captured page's window also refuses requests that write (`barrier.ts`), so the owner's
// data has two protections.
import { methodOverride } from '../../shared/method-override.ts';
import { pause, type Crawl } from './crawl-record.ts';
import type { CaptureClient } from './client.ts';
import type { CaptureHost, EventListener } from './host.ts';
import type { NetworkEvidence } from './network-evidence.ts';
import { makePageScripts } from './page-scripts.ts';
import { makeRefusedWrites } from './refused-writes.ts';
import type { Report } from './report.ts';
import { requestGuard, type RequestDecision } from './seal-rules.ts';
import { recordOf } from './url-identity.ts';

export const STAMP = 'data-qve2-swid';
export const SUB = `${STAMP}-sub`;

interface PausedRequest {
  requestId: string;
  networkId?: string;
  resourceType?: string;
  request: { url: string; method: string; headers: Record<string, string>; postData?: string };
}

export type Seal = ReturnType<typeof makeSeal>;

/** The state of the debugger connection: to which tab it leads, and whether it intercepts requests. */
export const makeDebugState = () => ({
  tab: '',
  isSealed: false,
  /** Whether the connection broke while a page was being explored. Then the exploration must end. */
  wasLost: false,
});

export function makeSeal(
  crawl: Crawl,
  host: CaptureHost,
  client: CaptureClient,
  report: Report,
  network: NetworkEvidence,
  state: ReturnType<typeof makeDebugState>,
) {
  const paused = new Set<string>();
  const writes = makeRefusedWrites(crawl, host, client, report, network);
  /** Why no more forms are filled in this capture. Empty as long as forms may be filled. */
  const filling = { disabled: '' };
  let isFilling = false;
  /** Whether a test request has shown that requests are intercepted on this connection. */
  let isProven = false;
  let isListeningForEnd = false;
  let beforeSending = async () => {};
  /** How many pages the captured page tried to open and couldn't. */
  let pagesRefused = 0;

  const isAttached = () => state.tab !== '' && state.tab === crawl.record?.tabId;
  const command = (method: string, values: object = {}) =>
    host.debugger.sendCommand({ tabId: crawl.now.tabId ?? '' }, method, values);

  async function attach() {
    const { settings, tabId } = crawl.now;
    if (!settings.useDebugger || isAttached() || !tabId) return;
    if (!(await host.permissions.contains({ permissions: ['debugger'] }).catch(() => false))) return;
    const target = { tabId };
    try {
      await host.debugger.attach(target, '1.3').catch(async () => {
        await host.debugger.detach(target).catch(() => {});
        await host.debugger.attach(target, '1.3');
      });
      state.tab = tabId;
      state.wasLost = false;
      isProven = false;
      network.reset();
      await command('Network.enable', { maxResourceBufferSize: 20_000_000, maxTotalBufferSize: 60_000_000 });
      await command('Page.enable');
      // otherwise a clicked control could open a file dialog on the owner's screen
      await command('Page.setInterceptFileChooserDialog', { enabled: true });
      host.debugger.onEvent.removeListener(hear);
      host.debugger.onEvent.addListener(hear);
      if (!isListeningForEnd) host.debugger.onDetach.addListener(lost);
      isListeningForEnd = true;
    } catch {
      state.tab = '';
    }
  }

  function lost({ tabId }: { tabId: string }) {
    if (tabId !== state.tab) return;
    const wasSealed = state.isSealed;
    Object.assign(state, { tab: '', isSealed: false, wasLost: true });
    paused.clear();
    crawl.count('sealFailures');
    const sentence = 'חיבור הדיבאגר נותק';
    report.say('warn', wasSealed ? `${sentence} באמצע — האטם ירד ועצרתי את הלחיצות במסך הזה` : sentence);
  }

  const hear: EventListener = ({ tabId }, event, values) => {
    if (tabId !== crawl.record?.tabId) return;
    if (event === 'Fetch.requestPaused') void judge(values as unknown as PausedRequest);
    else if (event === 'Page.javascriptDialogOpening') {
      const accept = !['confirm', 'prompt'].includes(String(values['type']));
      // answering may fail, since the dialog may have closed already
      void command('Page.handleJavaScriptDialog', { accept }).catch(() => {});
    } else network.hear(event, values);
  };

  function decide({ request, resourceType }: PausedRequest): RequestDecision {
    const { url, method, headers, postData = '' } = request;
    if (resourceType === 'Document' && crawl.now.unread?.includes(recordOf(url)))
      return { allow: false, reason: 'marks-as-read', contract: true };
    try {
      return requestGuard(
        {
          url,
          method,
          body: postData,
          resourceType,
          methodOverride: methodOverride(Object.entries(headers)),
        },
        { sealed: true, filling: isFilling },
      );
    } catch {
      return { allow: false, reason: 'guard-error', contract: false };
    }
  }

  /** Decides on a request that the browser has paused, and that would otherwise wait for ever. */
  async function judge(event: PausedRequest) {
    const { requestId, networkId, request, resourceType = '' } = event;
    paused.add(requestId);
    const { allow, reason, contract } = decide(event);
    try {
      if (allow) {
        if (network.trigger) await beforeSending().catch(() => {});
        return void (await command('Fetch.continueRequest', { requestId }));
      }
      if (resourceType === 'Document') pagesRefused++;
      if (contract) writes.hold({ ...request, reason, type: resourceType, body: request.postData ?? '' });
      await command('Fetch.failRequest', { requestId, errorReason: 'BlockedByClient' });
      if (networkId)
        network.hear('Network.loadingFailed', {
          requestId: networkId,
          errorText: 'net::ERR_BLOCKED_BY_CLIENT',
          canceled: true,
          blockedBySeal: true,
        });
    } catch {
      // the page was closed, which also ended its requests
    } finally {
      paused.delete(requestId);
    }
  }

  return {
    attach,
    isAttached,
    command,
    ...writes,
    ...makePageScripts(crawl, host, report, isAttached, filling),
    /** From now on, each request that a click causes is sent only after `work`. */
    beforeEachRequest: (work: typeof beforeSending) => void (beforeSending = work),
    /** Whether requests are being intercepted. Only then may controls be clicked that could change data. */
    isLive: () => isAttached() && state.isSealed,
    wasLost: () => state.wasLost,
    pagesRefused: () => pagesRefused,
    /** Call this when a new page is opened, since the connection to the new page hasn't been tested yet. */
    forgetPage() {
      state.tab = '';
      isProven = false;
    },
    async detach() {
      await this.lower();
      const { tab } = state;
      state.tab = '';
      if (tab) await host.debugger.detach({ tabId: tab }).catch(() => {});
    },
    stopListening() {
      host.debugger.onDetach.removeListener(lost);
      isListeningForEnd = false;
    },
    /** Turns the interception on. True if from now on no request can change something in the application. */
    async raise(): Promise<boolean> {
      if (!isAttached()) return false;
      network.trigger = undefined;
      if (state.isSealed) return true;
      try {
        await command('Fetch.enable', { patterns: [{ urlPattern: '*', requestStage: 'Request' }] });
        state.isSealed = true;
        crawl.count('sealVerified');
      } catch {
        crawl.count('sealFailures');
      }
      return state.isSealed;
    },
    async lower() {
      network.trigger = undefined;
      if (!state.isSealed) return;
      state.isSealed = false;
      const held = [...paused];
      paused.clear();
      await Promise.allSettled(
        held.map((requestId) => command('Fetch.failRequest', { requestId, errorReason: 'BlockedByClient' })),
      );
      await command('Fetch.disable').catch(() => {});
    },
    fillDisabled: () => filling.disabled,
    disableFilling: (reason: string) => void (filling.disabled = reason),
    async refuseAll(isOn: boolean) {
      isFilling = isOn;
      await host.refuseAll(isOn);
    },
    /**
     * Whether the interception works; if not, no form is filled. For the test, `ask` sends a forbidden request. It must
     * fail and also be counted as refused, since it may fail for other reasons.
     */
    async proveCanary(ask: (address: string) => Promise<boolean>): Promise<boolean> {
      if (!isAttached() || !state.isSealed) return false;
      if (isProven) return true;
      const blocked = () => crawl.now.stats.writesBlocked ?? 0;
      const before = blocked();
      const hasFailed = await ask(`${crawl.now.origin}/__qve2sw_canary/delete?probe=1`).catch(() => false);
      // waits a moment, since the refusal may be counted only after the page has seen its request fail
      for (let waited = 0; hasFailed && blocked() === before && waited < 2000; waited += 50) await pause(50);
      isProven = hasFailed && blocked() > before;
      if (isProven) return true;
      filling.disabled = 'the seal could not be proven on this tab';
      const why = hasFailed ? ' (המונה לא זז)' : ' (הבקשה עברה)';
      report.say('warn', `בדיקת האטם נכשלה — מילוי טפסים כבוי לשארית הסריקה${why}`);
      return false;
    },
  };
}
