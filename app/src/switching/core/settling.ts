// Loads pages in the window and waits until they have settled, which means that they no longer change.
import { pause, type Crawl, type CrawlItem } from './crawl-record.ts';
import { makeContentFrames, type ContentFrame } from './content-frame.ts';
import type { CaptureHost, Tab } from './host.ts';
import type { NetworkEvidence } from './network-evidence.ts';
import { page, type PageCalls } from './page-calls.ts';
import { makePendingRequests, requestFacts } from './pending-requests.ts';
import type { Readout } from './readout.ts';
import type { Report } from './report.ts';
import { makeScrollThrough } from './scroll-through.ts';
import { STAMP, SUB, type Seal } from './seal.ts';
import { requestGuard } from './seal-rules.ts';
import { kindOfPage, normalizeUrl } from './url-identity.ts';

const POLL_MS = 350;
/** If a page never settles, the crawler stops waiting for it this long after its last request. */
const RESTLESS_MS = 2500;
/** The longest time that the crawler waits for a page that never settles and always sends new requests. */
const MOST_RESTLESS_MS = 8000;
/** After so many kinds of pages that never settled, the crawler doesn't expect any page to settle. */
const ENOUGH_RESTLESS = 3;

/** How long a reloaded page must stay unchanged. Short: if controls are missing then, the crawler waits once more. */
const KNOWN_QUIET_MS = 700;

const within = (value: number, usual: number, least: number, most: number) =>
  Math.min(most, Math.max(least, Number(value) || usual));

type Destination = Pick<CrawlItem, 'url'> & Partial<CrawlItem>;

/**
 * The page with the link to an address. Unless the browser names it as the referrer, some applications ask for a
 * confirmation before they show a form. Empty for a record's address that no click has opened: the confirmation may
 * protect the record.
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
  /** The state of the page when `settle` last stopped waiting for it. */
  let rest = {
    ...{ signature: '', size: 0, version: '', possibleChanges: -1, frameId: undefined as number | undefined },
    /** When the page last changed or loaded something, in milliseconds since 1970. */
    since: 0,
    /** Whether the page never settled and was captured in this state all the same. */
    isMoving: false,
  };

  /** Whether a request was refused after the last click, for which the page may wait for ever. */
  let waitsInVain = () => false;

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

  /** True while controls are being clicked: if the page then tries to open another site, a click has caused that. */
  let isTrying = false;

  async function navigate(item: Destination, quietMs?: number) {
    const wasTrying = isTrying;
    isTrying = false;
    try {
      network.forgetDocuments();
      network.trigger = undefined; // requests that are sent while the page loads weren't caused by a control
      waitsInVain = () => false;
      calls.possibleChanges++;
      await host.untilNotMinimised();
      await host.tabs.update(crawl.now.tabId ?? '', { url: item.url, from: openerOf(item), active: true });
      await waitForLoad(isKnownRestless() ? RESTLESS_MS : undefined);
      await execAllFrames(page.swHardenDialogs, [], 'MAIN').catch(() => {});
      await seal.injectHookLate();
      await settle(undefined, { quietMs });
      await readout.paintHud(); // draws the card with the progress again, since it is missing in a new document
    } finally {
      isTrying = wasTrying;
    }
  }

  /** Whether a password field here doesn't mean that the owner is signed out, as on a page to change the password. */
  async function mayAskForPassword(): Promise<boolean> {
    const { inFlight, passwordPages = {} } = crawl.now;
    const { normalized, template } = normalizeUrl(inFlight?.url ?? '');
    const here = normalizeUrl((await tab()).url);
    return isTrying
      ? here.normalized === normalized
      : here.template === template && template in passwordPages;
  }

  /** Throws if the page has led to another site, asks for a sign-in or reports an error: it must not be captured. */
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

  /** Whether earlier pages of this kind, or of several other kinds, have never settled. */
  function isKnownRestless(): boolean {
    const { restless = [], current } = crawl.now;
    return restless.length >= ENOUGH_RESTLESS || restless.includes(kindOfPage(current));
  }

  /**
   * Waits until the page has no new requests, texts or controls. False if it never settles and is captured as it is.
   * `wasRefused` is passed after a click, and tells whether a request was refused since then. It is used for all later
   * calls too, until one passes another function or another page is loaded.
   */
  async function settle(
    frameId?: number,
    { quietMs, wasRefused }: { quietMs?: number; wasRefused?: () => boolean } = {},
  ): Promise<boolean> {
    if (wasRefused) waitsInVain = wasRefused;
    await assertReady();
    const { settings } = crawl.now;
    const limit = within(settings.settleTimeoutMs, 60_000, 1400, 120_000);
    const quietWanted = within(quietMs ?? settings.settleQuietMs, 1400, 700, 5000);
    const started = Date.now();
    report.phase('settling', crawl.now.current);
    crawl.now.readiness = null;
    // if the crawler has done nothing since the page settled, one check shows whether the page has changed by itself
    const isAtRest = rest.possibleChanges === calls.possibleChanges && rest.frameId === frameId;
    const isRestless = (isAtRest && rest.isMoving) || isKnownRestless();
    let quiet = isAtRest && !rest.isMoving ? started - rest.since : 0;
    let before = isAtRest ? rest.signature : '';
    /** The states shown during this wait. A state that comes again, as of a blinking element, is no change. */
    const seen = new Set<string>();
    let asked = { version: '', at: started };
    for (let poll = 0; ; poll++) {
      await host.untilNotMinimised();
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
      // scrolling may change how the page looks, for example by a header that stays visible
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
        pending: pending.slice(0, 12).map((one) => requestFacts(one, now)),
      };
      const leave = (isMoving: boolean) => {
        rest = {
          signature,
          size,
          version,
          possibleChanges: calls.possibleChanges,
          frameId,
          since: now - quiet,
          isMoving,
        };
      };
      if (quiet >= quietWanted) {
        leave(false);
        await assertReady();
        return true;
      }
      if (poll >= 24 && blank && !loading && !count) throw new Error('source_blank');
      if (poll && poll % 20 === 0) await crawl.save();
      const isLate = now - started >= limit;
      const isHopeless = !blank && (isRestless || waitsInVain());
      const isLeft = now - asked.at >= RESTLESS_MS || now - started >= MOST_RESTLESS_MS;
      if (!isLate && !(isHopeless && isLeft)) continue;
      if (blank) throw new Error('source_blank');
      if (isLate) noteRestless();
      // a page that shows only signs of loading isn't captured, unless a click has caused them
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
    /** Replaces the document with an empty page. Returns whether that worked. */
    async retireDocument(): Promise<boolean> {
      try {
        await host.tabs.update(crawl.now.tabId ?? '', { url: 'about:blank' });
        return (await waitForLoad()).url === 'about:blank';
      } catch {
        return false;
      }
    },
    /** The page's present address, if the page is no longer at the item's address. Empty otherwise. */
    async leftFor({ url }: Pick<CrawlItem, 'url'>): Promise<string> {
      const now = (await tab()).url;
      return now && normalizeUrl(now).normalized !== normalizeUrl(url).normalized ? now : '';
    },
    /** The address on another site that the page tried to open after the last click. Empty if there was none. */
    takeStray: () => host.strayedTo({ forget: true }),
    /** While `work` runs, an attempt of the page to open another site doesn't end the capture of the screen. */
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
    /** The number of characters of markup that the page had when `settle` last stopped waiting for it. */
    size: () => rest.size,
    /** Whether the page was captured although it hadn't settled, and nothing was done to it since. */
    isMoving: () => rest.isMoving && rest.possibleChanges === calls.possibleChanges,
    assertReady,
    mayAskForPassword,
    scrollThrough: makeScrollThrough(crawl, report, calls, settle, readout),
    contentFrame,
    frameByUrl,
    clearSubStamps,
    /**
     * Loads the screen again and numbers its controls as before. `ok` is false if the number of controls has changed.
     */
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
      await settle(); // some controls may not have been loaded yet
      return number();
    },
    /** Loads a file of the captured application: the beginning of its text, or "" if it can't be loaded. */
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
