// Bringing a page to the window and knowing when it has finished drawing.
import { pause, type Crawl, type CrawlItem } from './crawl-record.ts';
import { makeContentFrames, type ContentFrame } from './content-frame.ts';
import type { CaptureHost, Tab } from './host.ts';
import type { NetworkEvidence } from './network-evidence.ts';
import { page, type PageCalls } from './page-calls.ts';
import { makePendingRequests, toldOf } from './pending-requests.ts';
import type { Readout } from './readout.ts';
import type { Report } from './report.ts';
import { makeScrollThrough } from './scroll-through.ts';
import { STAMP, SUB, type Seal } from './seal.ts';
import { requestGuard } from './seal-rules.ts';
import { kindOfPage, normalizeUrl } from './url-identity.ts';

const POLL_MS = 350;
/** What moves or loads for ever is left alone so long after its last request. */
const RESTLESS_MS = 2500;
/** And so long at most, where it asks without an end. */
const MOST_RESTLESS_MS = 8000;
/** So many kinds of page that never came to rest, and it is the application that never does. */
const ENOUGH_RESTLESS = 3;

/** A page whose every control is there again needn't stand still for as long as one that nobody knows. */
const KNOWN_QUIET_MS = 700;

const within = (value: number, usual: number, least: number, most: number) =>
  Math.min(most, Math.max(least, Number(value) || usual));

type Destination = Pick<CrawlItem, 'url'> & Partial<CrawlItem>;

/**
 * The page whose link leads there: without it, some applications ask back before they show a form. What may act on a
 * record had better be asked about, unless it was pressed already.
 */
const openerOf = ({ url, parent = '', via }: Destination) =>
  via?.effect === 'navigate' || !kindOfPage(url).includes('{id}') ? parent.replace(/#state:.*/s, '') : '';

export type Settling = ReturnType<typeof makeSettling>;

export function makeSettling(
  crawl: Crawl,
  host: CaptureHost,
  report: Report,
  calls: PageCalls,
  network: NetworkEvidence,
  seal: Seal,
  readout: Readout,
) {
  const { exec, execAllFrames } = calls;
  /** How the page looked when it last came to rest, and in which document and after which act. */
  let rest = {
    ...{ signature: '', size: 0, version: '', stirred: -1, frameId: undefined as number | undefined },
    /** In milliseconds since 1970. */
    since: 0,
    /** It never did: this is how it was left. */
    isMoving: false,
  };

  async function ensureWindow() {
    const { windowId, tabId } = crawl.now;
    if (windowId && tabId && (await host.tabs.get(tabId).catch(() => undefined))) return;
    seal.forgetPage();
    const made = await host.windows.create({ url: 'about:blank', focused: true, width: 1366, height: 900 });
    Object.assign(crawl.now, { windowId: made.id, tabId: made.tabs[0]?.id ?? null });
    await crawl.save();
  }

  const tab = async (): Promise<Tab> => host.tabs.get(crawl.now.tabId ?? '');

  async function waitForLoad(limit = 30_000): Promise<Tab> {
    for (let waited = 0; ; waited += 250) {
      const found = await tab().catch(() => {
        throw new Error('capture tab closed');
      });
      if (found.status === 'complete' || waited >= limit || !crawl.isRunning()) return found;
      await pause(250);
    }
  }

  /** Controls are being tried: a page that wants to leave for another site does so because of one of them. */
  let isTrying = false;

  async function navigate(item: Destination, quietMs?: number) {
    const wasTrying = isTrying;
    isTrying = false;
    try {
      network.forgetDocuments();
      network.trigger = undefined; // no control asks for what a page loads with
      calls.stirred++;
      await host.untilInSight();
      await host.tabs.update(crawl.now.tabId ?? '', { url: item.url, from: openerOf(item), active: true });
      await waitForLoad();
      await execAllFrames(page.swHardenDialogs, [], 'MAIN').catch(() => {});
      await seal.injectHookLate();
      await settle(undefined, { quietMs });
      await readout.paintHud(); // a new document has lost it
    } finally {
      isTrying = wasTrying;
    }
  }

  /** Whether a question for a password is the page's own, as where one is changed, and not the end of the session. */
  async function mayAskForPassword(): Promise<boolean> {
    const { inFlight, passwordPages = {} } = crawl.now;
    const { normalized, template } = normalizeUrl(inFlight?.url ?? '');
    const here = normalizeUrl((await tab()).url);
    return isTrying
      ? here.normalized === normalized
      : here.template === template && template in passwordPages;
  }

  /** A page that asks for a sign-in, or says that it failed, is no evidence. */
  async function assertReady() {
    if (!isTrying && host.strayedTo()) throw new Error('source_redirect_out_of_scope');
    const signIns = await execAllFrames(page.swIsAuthenticationPage);
    if (signIns.some(({ result }) => result) && !(await mayAskForPassword())) throw new Error('source_login');
    const { url } = await tab();
    const status = network.statusOf(url) || (await exec(page.swDocumentResponse))?.status || 0;
    if (status < 400) return;
    const failure = `source_http_${status}`;
    if (!crawl.now.warnings[failure]) report.warn(failure);
    throw new Error(failure);
  }

  const requests = makePendingRequests(
    ...([crawl, calls, network, seal] as const),
    async () => (await tab()).status === 'complete',
  );

  /** Of a kind of page that never came to rest before, nobody waits for it again. */
  function isKnownRestless(): boolean {
    const { restless = [], current } = crawl.now;
    return restless.length >= ENOUGH_RESTLESS || restless.includes(kindOfPage(current));
  }

  /**
   * Resolves when nothing new comes any more: no request, no text, no control. False for a page that never stops, which is
   * taken as it stands. `wasRefused` tells of a press that the page may go on waiting for.
   */
  async function settle(
    frameId?: number,
    { quietMs, wasRefused = () => false }: { quietMs?: number; wasRefused?: () => boolean } = {},
  ): Promise<boolean> {
    await assertReady();
    const { settings } = crawl.now;
    const limit = within(settings.settleTimeoutMs, 60_000, 1400, 120_000);
    const quietWanted = within(quietMs ?? settings.settleQuietMs, 1400, 700, 5000);
    const started = Date.now();
    report.phase('settling', crawl.now.current);
    crawl.now.readiness = null;
    // nothing was done since it came to rest: one more look tells whether it has changed by itself
    const isAtRest = rest.stirred === calls.stirred && rest.frameId === frameId;
    const isRestless = (isAtRest && rest.isMoving) || isKnownRestless();
    let quiet = isAtRest && !rest.isMoving ? started - rest.since : 0;
    let before = isAtRest ? rest.signature : '';
    /** What blinks or takes turns shows nothing new. */
    const seen = new Set<string>();
    let asked = { version: '', at: started };
    for (let poll = 0; ; poll++) {
      await host.untilInSight();
      if (!crawl.isRunning()) throw new Error('capture_interrupted');
      if (poll) await pause(POLL_MS);
      const sample = await exec(page.swPageReadiness, [], frameId);
      if (!sample) throw new Error('source_readiness_unavailable');
      const { loading, blank, only_loading, document_complete, busy_reasons } = sample;
      if (document_complete && !loading) await requests.retireDocuments();
      if (seal.isAttached() && poll % 4 === 0) await requests.retireCompleted();
      const { pending, count, version } = await requests.underWay();
      const { size } = sample;
      const signature = JSON.stringify([sample.signature ?? size, sample.layout_signature, version]);
      // scrolled, it looks different without having changed: a head that stays in sight is elsewhere then
      const isOnlyMoved = isAtRest && !poll && size === rest.size && version === rest.version;
      const isSame = signature === before || isOnlyMoved || seen.has(signature);
      quiet = !count && !loading && !blank && isSame ? quiet + POLL_MS : 0;
      before = signature;
      seen.add(signature);
      const now = Date.now();
      if (count || version !== asked.version) asked = { version, at: now };
      crawl.now.readiness = {
        checked_at: now,
        elapsed_ms: now - started,
        quiet_ms: quiet,
        dom: { loading, blank, document_complete, busy_reasons },
        pending_count: count,
        transport: seal.isAttached() ? 'cdp' : 'page-hook',
        pending: pending.slice(0, 12).map((one) => toldOf(one, now)),
      };
      const leave = (isMoving: boolean) => {
        rest = { signature, size, version, stirred: calls.stirred, frameId, since: now - quiet, isMoving };
      };
      if (quiet >= quietWanted) {
        leave(false);
        await assertReady();
        return true;
      }
      if (poll >= 24 && blank && !loading && !count) throw new Error('source_blank');
      if (poll && poll % 20 === 0) await crawl.save();
      const isLate = now - started >= limit;
      const isHopeless = !blank && (isRestless || wasRefused());
      const isLeft = now - asked.at >= RESTLESS_MS || now - started >= MOST_RESTLESS_MS;
      if (!isLate && !(isHopeless && isLeft)) continue;
      if (blank) throw new Error('source_blank');
      if (isLate) noteRestless();
      // a wheel alone is no evidence, unless it turns because of a press
      if (only_loading && !isTrying) throw new Error('source_still_loading');
      leave(true);
      await assertReady();
      return false;
    }
  }

  function noteRestless() {
    for (const type of new Set(requests.holding().map(({ resource_type }) => resource_type)))
      report.warn(`source_pending_resource:${type}`);
    report.warn('source_still_loading');
    requests.forgetHolding();
    const { restless = [], current } = crawl.now;
    if (!isTrying) crawl.now.restless = [...new Set([...restless, kindOfPage(current)])];
  }

  const { frameByUrl, contentFrame } = makeContentFrames(crawl, calls);
  const clearSubStamps = (frameId?: number) => exec(page.swClearSubStamps, [SUB], frameId).catch(() => null);

  return {
    ensureWindow,
    tab,
    /** The document that stands here goes, and none comes. */
    async retireDocument(): Promise<boolean> {
      try {
        await host.tabs.update(crawl.now.tabId ?? '', { url: 'about:blank' });
        return (await waitForLoad()).url === 'about:blank';
      } catch {
        return false;
      }
    },
    /** The address at which the page is by now, when it isn't the item's any more. */
    async leftFor({ url }: Pick<CrawlItem, 'url'>): Promise<string> {
      const now = (await tab()).url;
      return now && normalizeUrl(now).normalized !== normalizeUrl(url).normalized ? now : '';
    },
    /** The other site for which the last click wanted to leave. */
    takeStray: () => host.strayedTo({ forget: true }),
    /** For as long as this runs, no wish to leave for another site ends the screen. */
    async whileTrying<Result>(work: () => Promise<Result>): Promise<Result> {
      isTrying = true;
      try {
        return await work();
      } finally {
        isTrying = false;
        host.strayedTo({ forget: true });
      }
    },
    navigate,
    settle,
    /** Whether the page was left before it had come to rest. */
    isMoving: () => rest.isMoving && rest.stirred === calls.stirred,
    assertReady,
    mayAskForPassword,
    scrollThrough: makeScrollThrough(crawl, report, calls, settle, readout),
    contentFrame,
    frameByUrl,
    clearSubStamps,
    /** Back on the screen that is being walked, with the same numbers on the same controls. `ok` is false when it has changed. */
    async restoreScreen(
      item: CrawlItem,
      frame: ContentFrame | null,
      expectMain: number,
      expectFrame: number,
    ) {
      if (requestGuard({ method: 'GET', url: item.url }).allow !== true) {
        crawl.count('restoreBlocked');
        throw new Error('Screen restoration blocked: destination may change source data');
      }
      async function number() {
        const found = frame ? await frameByUrl(frame.url) : undefined;
        await clearSubStamps();
        const main = await exec(page.swRestamp, [STAMP]);
        const inner = found && (await exec(page.swRestamp, [STAMP], found.frameId));
        const ok = main?.stamped === expectMain && (!frame || inner?.stamped === expectFrame);
        return { ok, frameId: found?.frameId };
      }
      await navigate(item, KNOWN_QUIET_MS);
      const known = await number();
      if (known.ok) return known;
      await settle(); // some of it may only be coming
      return number();
    },
    /** Empty when it can't be had. */
    async fetchText(url: string, maxBytes = 1_000_000): Promise<string> {
      try {
        const answer = await host.sourceFetch(url);
        return answer.ok ? (await answer.text()).slice(0, maxBytes) : '';
      } catch {
        return '';
      }
    },
  };
}
