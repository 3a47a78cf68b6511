// The crawler's own interception. The barrier around the window stands from Start on; this one adds, while controls are
// tried, which control wanted what.
import { pause, textOf, type Crawl } from './crawl-record.ts';
import type { CaptureClient } from './client.ts';
import type { CaptureHost, EventListener } from './host.ts';
import { headerNames, type NetworkEvidence, type Trigger } from './network-evidence.ts';
import type { Report } from './report.ts';
import type { RefusedRequest } from '../refused-request.ts';
import { methodOverride } from '../request-policy.ts';
import { requestGuard, type RequestDecision } from './seal-rules.ts';

export const STAMP = 'data-qve2-swid';
export const SUB = `${STAMP}-sub`;

export interface WriteContract {
  method: string;
  url: string;
  body: string;
  header_names: string[];
  reason: string;
  trigger?: Trigger;
  at: number;
}

interface PausedRequest {
  requestId: string;
  networkId?: string;
  resourceType?: string;
  request: { url: string; method: string; headers: Record<string, string>; postData?: string };
}

const NET_HOOK = 'qve2-switching-nethook';
const HOOK_FILE = 'switching/nethook';
const FILL_GUARD = 'qve2-switching-fillguard';
const FILL_GUARD_FILE = 'switching/fillguard';
const MOST_CONTRACTS = 300;

/** The barrier's names for what the debugger calls otherwise. */
const asDebugger = (type: string) => (type === 'xmlhttprequest' ? 'XHR' : type);

export type Seal = ReturnType<typeof makeSeal>;

/** Whether a debugger connection stands, and whether its interception is up. */
export const makeDebugState = () => ({
  tab: '',
  isSealed: false,
  /** The connection broke under a pass over a page: that pass must end. */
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
  let contracts: WriteContract[] = [];
  /** Forms whose submit was seen to send a request. */
  const observedForms = new Set<string>();
  let hasHook = false;
  let hasFillGuard = false;
  let isFilling = false;
  /** Why no form is filled any more in this capture. */
  let fillDisabled = '';
  /** Of this connection: a request was seen to end in it. */
  let isProven = false;
  let isListeningForEnd = false;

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
      // a tried control opens no window of the system on the owner's screen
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
      // the shell may have answered it already
      void command('Page.handleJavaScriptDialog', { accept }).catch(() => {});
    } else network.hear(event, values);
  };

  function decide({ request, resourceType }: PausedRequest): RequestDecision {
    const { url, method, headers, postData = '' } = request;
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

  /** Every paused request is let go or failed, whatever happens. */
  async function judge(event: PausedRequest) {
    const { requestId, networkId, request, resourceType = '' } = event;
    paused.add(requestId);
    const { allow, reason, contract } = decide(event);
    try {
      if (allow) return void (await command('Fetch.continueRequest', { requestId }));
      if (contract) holdContract({ ...request, reason, type: resourceType, body: request.postData ?? '' });
      await command('Fetch.failRequest', { requestId, errorReason: 'BlockedByClient' });
      if (networkId)
        network.hear('Network.loadingFailed', {
          requestId: networkId,
          errorText: 'net::ERR_BLOCKED_BY_CLIENT',
          canceled: true,
          blockedBySeal: true,
        });
    } catch {
      // the page is gone, and the request with it
    } finally {
      paused.delete(requestId);
    }
  }

  function holdContract(
    refused: Pick<RefusedRequest, 'method' | 'url' | 'body' | 'reason' | 'type'> & {
      headers?: Record<string, string>;
      headerNames?: string[];
    },
  ) {
    if (contracts.length >= MOST_CONTRACTS || !crawl.record) return;
    const { method, url, body, reason, type, headers, headerNames: names } = refused;
    const { trigger } = network;
    crawl.count('writesBlocked');
    if (/^(?:XHR|Fetch)$/.test(type) && trigger?.kind === 'submit' && trigger.formKey)
      observedForms.add(trigger.formKey);
    const header_names = names?.slice(0, 20) ?? headerNames(headers, 20);
    contracts.push({ method, url, body: body.slice(0, 4000), header_names, reason, trigger, at: Date.now() });
    const who = trigger?.label ? `"${trigger.label}" ` : '';
    report.say('blocked', `חסמתי כתיבה: ${who}${method} ${url.split('?')[0]!.slice(-60)}`, reason);
  }

  host.onRefused((refused) => {
    // a socket is refused before it says anything, but the control that wants one is about to tell something
    const isSocket = refused.type === 'websocket' && network.trigger !== undefined;
    if (refused.contract || isSocket) holdContract({ ...refused, type: asDebugger(refused.type) });
  });

  /** Runs in every document of the source before its own code. */
  async function registerScript(id: string, file: string) {
    const matches = crawl.now.allowedOrigins.map((origin) => `${origin.replace(/\/$/, '')}/*`);
    const script = { id, matches, js: [file], runAt: 'document_start', world: 'MAIN' };
    await host.scripting.unregisterContentScripts({ ids: [id] });
    await host.scripting.registerContentScripts([
      { ...script, allFrames: true, persistAcrossSessions: false },
    ]);
  }

  return {
    attach,
    isAttached,
    command,
    observedForms,
    /** The interception stands, so that every control may be tried. */
    isLive: () => isAttached() && state.isSealed,
    wasLost: () => state.wasLost,
    /** A new page is a connection that nothing has tested. */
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
    /** Answers whether nothing that changes the source can leave while controls are tried. */
    async raise(trigger?: Trigger): Promise<boolean> {
      if (!isAttached()) return false;
      network.trigger = trigger;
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
    fillDisabled: () => fillDisabled,
    disableFilling: (reason: string) => void (fillDisabled = reason),
    async holdAll(holds: boolean) {
      isFilling = holds;
      await host.holdAll(holds);
    },
    /** Held back inside the page, where no interception sees it. */
    keepWrite(contract: Omit<WriteContract, 'at'>) {
      if (contracts.length < MOST_CONTRACTS) contracts.push({ ...contract, at: Date.now() });
    },
    /**
     * Before the first letter is typed: a request that must be refused is refused, and is counted here. A fetch may fail for
     * many reasons, so either alone proves nothing.
     */
    async proveCanary(ask: (address: string) => Promise<boolean>): Promise<boolean> {
      if (!isAttached() || !state.isSealed) return false;
      if (isProven) return true;
      const blocked = () => crawl.now.stats.writesBlocked ?? 0;
      const before = blocked();
      const hasFailed = await ask(`${crawl.now.origin}/__qve2sw_canary/delete?probe=1`).catch(() => false);
      // the barrier tells of it a moment later
      for (let waited = 0; hasFailed && blocked() === before && waited < 2000; waited += 50) await pause(50);
      isProven = hasFailed && blocked() > before;
      if (isProven) return true;
      fillDisabled = 'the seal could not be proven on this tab';
      const why = hasFailed ? ' (המונה לא זז)' : ' (הבקשה עברה)';
      report.say('warn', `בדיקת האטם נכשלה — מילוי טפסים כבוי לשארית הסריקה${why}`);
      return false;
    },
    /** In place before any script of a page runs, or no form is filled. */
    async registerFillGuard() {
      if (!crawl.now.settings.fillForms || fillDisabled || hasFillGuard) return;
      const ids = [FILL_GUARD];
      try {
        await registerScript(FILL_GUARD, FILL_GUARD_FILE);
        const found = await host.scripting.getRegisteredContentScripts({ ids }).catch(() => ids);
        hasFillGuard = found.length > 0;
        if (hasFillGuard) return;
        fillDisabled = 'the neutraliser did not register';
        report.say('warn', 'חוסם המילוט לא נרשם — מילוי טפסים כבוי');
      } catch {
        fillDisabled = 'the escape-route neutraliser could not be registered';
        report.say('warn', 'לא הצלחתי להתקין את חוסם המילוט — מילוי טפסים כבוי לשארית הסריקה');
      }
    },
    /** Files what is refused from now on under this control. The answer counts those refused for their method. */
    watchRefusals(trigger: Trigger): () => number {
      const before = contracts.length;
      return () => {
        const since = contracts.slice(before);
        for (const contract of since) contract.trigger = trigger;
        return since.filter(({ reason }) => reason.startsWith('method:')).length;
      };
    },
    async flushRefusedWrites(screenId: string): Promise<number> {
      const held = contracts;
      contracts = [];
      if (!held.length) return 0;
      const rows = held.map(({ method, url, body, header_names, reason, trigger }) => ({
        screen_id: screenId,
        method,
        url,
        status: 0,
        resource_type: 'BlockedWrite',
        content_type: '',
        request: { body, header_names, trigger, blocked_reason: reason },
        response: {
          blocked: true,
          note: 'failed in the browser by the switching seal; the server never received it',
        },
      }));
      try {
        await client.uploadNetwork(crawl.now.captureId, rows);
        crawl.count('network', rows.length);
      } catch (failure) {
        crawl.lastError = `blocked-write upload: ${textOf(failure)}`;
      }
      return rows.length;
    },
    async registerHook(): Promise<boolean> {
      const ids = [NET_HOOK];
      try {
        await registerScript(NET_HOOK, HOOK_FILE);
        const found = await host.scripting.getRegisteredContentScripts({ ids }).catch(() => ids);
        hasHook = found.length > 0;
        if (!hasHook) report.say('warn', 'מאזין הרשת לא נרשם');
      } catch (failure) {
        hasHook = false;
        report.say('warn', `לא הצלחתי להתקין מאזין רשת מוקדם: ${textOf(failure).slice(0, 60)}`);
      }
      return hasHook;
    },
    hasHook: () => hasHook,
    /** Better than nothing: what the page sent while it loaded is missing. */
    async injectHookLate() {
      if (hasHook || isAttached()) return;
      const target = { tabId: crawl.now.tabId ?? '', allFrames: true };
      try {
        await host.scripting.executeScript({ target, files: [HOOK_FILE], world: 'MAIN' });
        report.say('warn', 'מאזין הרשת הותקן מאוחר — בקשות שנשלחו בזמן טעינת הדף לא נקלטו');
      } catch {
        // the next page tries again
      }
    },
    async unregisterScripts() {
      hasHook = hasFillGuard = false;
      await host.scripting.unregisterContentScripts({ ids: [NET_HOOK, FILL_GUARD] }).catch(() => {});
    },
  };
}
