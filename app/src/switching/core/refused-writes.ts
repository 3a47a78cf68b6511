// Collects the refused requests by which the captured application tried to write, until they are uploaded. Each is kept
// with the control that caused it.
import { messageOf } from '../../shared/error-mark.ts';
import type { CaptureClient } from './client.ts';
import type { Crawl } from './crawl-record.ts';
import type { CaptureHost } from './host.ts';
import { headerNames, type NetworkEvidence, type Trigger } from './network-evidence.ts';
import type { Report } from './report.ts';
import type { RefusedRequest } from '../refused-request.ts';

interface WriteContract {
  method: string;
  url: string;
  body: string;
  header_names: string[];
  reason: string;
  trigger?: Trigger;
  at: number;
}

const MOST_CONTRACTS = 300;

/** Translates the name of a request's type: `barrier.ts` and the debugger use different names. */
const asDebugger = (type: string) => (type === 'xmlhttprequest' ? 'XHR' : type);

export function makeRefusedWrites(
  crawl: Crawl,
  host: CaptureHost,
  client: CaptureClient,
  report: Report,
  network: NetworkEvidence,
) {
  let contracts: WriteContract[] = [];
  /** The forms that have tried to send a request when they were submitted. */
  const observedForms = new Set<string>();

  function hold(
    refused: Pick<RefusedRequest, 'method' | 'url' | 'body' | 'reason' | 'type'> & {
      headers?: Record<string, string>;
      headerNames?: string[];
    },
  ) {
    if (contracts.length >= MOST_CONTRACTS || !crawl.record) return;
    const { method, reason, type, headers, headerNames: names } = refused;
    const { url, body } = network.withoutPageWords({ url: refused.url, body: refused.body });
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
    // a connection by socket is refused before it sends any data, but a control that opens one would probably have
    // changed something
    const isSocket = refused.type === 'websocket' && network.trigger !== undefined;
    if (refused.contract || isSocket) hold({ ...refused, type: asDebugger(refused.type) });
  });

  return {
    observedForms,
    hold,
    /** Records a request to write that was held back inside the page, so that nothing outside the page saw it. */
    keepWrite(contract: Omit<WriteContract, 'at'>) {
      if (contracts.length < MOST_CONTRACTS)
        contracts.push({ ...network.withoutPageWords(contract), at: Date.now() });
    },
    /**
     * Call before a click on a control. The function that it returns notes the control on all requests that were
     * refused since, and returns how many of them were writes.
     */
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
        crawl.lastError = `blocked-write upload: ${messageOf(failure)}`;
      }
      return rows.length;
    },
  };
}
