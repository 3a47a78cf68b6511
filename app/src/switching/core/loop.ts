// The crawler's main loop: one address after the other, and one page of each kind before a second.
import { messageOf } from '../../shared/error-mark.ts';
import type { Advisor } from './advisor.ts';
import { pause, type Crawl, type CrawlItem, type CrawlRecord, type Ending } from './crawl-record.ts';
import type { FailedPages } from './failed-pages.ts';
import type { CaptureHost } from './host.ts';
import type { Queue } from './queue.ts';
import type { Report } from './report.ts';
import type { Seal } from './seal.ts';
import type { Settling } from './settling.ts';
import { kindOfPage, normalizeUrl, sameOrigin } from './url-identity.ts';

const MOST_ADVICE_MS = 3000;

const CLOSED = 'source_window_closed';
const pauseReasons: Record<string, string> = {
  [CLOSED]: CLOSED,
  'capture tab closed': CLOSED,
  source_login: 'login',
  source_redirect_out_of_scope: 'login_required',
};

export function makeLoop(
  crawl: Crawl,
  host: CaptureHost,
  report: Report,
  seal: Seal,
  settling: Settling,
  queue: Queue,
  walkScreen: (item: CrawlItem, normalized: string) => Promise<void>,
  { consultAdvisor }: Advisor,
  failedPages: FailedPages,
  ends: { finish(status: Ending): Promise<unknown>; publishPause(): Promise<void> },
) {
  /** Puts an address back into the queue as if it had never been opened. */
  function giveBack(item: CrawlItem, record: CrawlRecord) {
    const [{ normalized }, template] = [normalizeUrl(item.url), kindOfPage(item.url)];
    const reached = record.redirects?.[normalized];
    delete record.visited[normalized];
    if (reached) delete record.visited[reached];
    record.templates[template] = Math.max(0, (record.templates[template] ?? 0) - 1);
    record.queue = record.queue.filter(({ url }) => normalizeUrl(url).normalized !== normalized);
    record.queue.unshift(item);
  }

  async function resumeCrawl(record: CrawlRecord) {
    const { inFlight } = record;
    if (inFlight) {
      giveBack(inFlight, record);
      report.say('control', `ממשיך אחרי הפסקה: ${inFlight.url.slice(-60)}`);
      record.inFlight = null;
    }
    const run = { at: Date.now(), resumed: inFlight !== null, queue: record.queue.length };
    record.runs = [...record.runs, { ...run, screens: record.stats.screens ?? 0 }].slice(-20);
    await crawl.save();
  }

  /** Pauses the capture with a reason, unless the owner has already paused or stopped it. */
  function stop(record: CrawlRecord, reason: string) {
    if (record.status !== 'running') return;
    crawl.fail(reason);
    Object.assign(record, { status: 'paused', pause_reason: pauseReasons[reason] ?? 'capture_failed' });
  }

  async function walk(item: CrawlItem, normalized: string) {
    const record = crawl.now;
    const began = Date.now();
    try {
      await walkScreen(item, normalized);
      failedPages.notePage(item);
    } catch (failure) {
      // if the owner has stopped the capture, that may have caused the failure
      if (record.status === 'running') {
        const reason = messageOf(failure);
        crawl.count('errors');
        report.say('error', `שגיאה: ${reason.slice(0, 80)}`);
        const verdict = await failedPages.judge(item, reason);
        if ('pause' in verdict) stop(record, verdict.pause);
        else if (verdict.isPassedOver) return crawl.count('skipped');
      }
      giveBack(item, record);
    } finally {
      record.walkedMs = (record.walkedMs ?? 0) + Date.now() - began;
    }
  }

  /** Captures the next page in the queue. Returns false when the crawl has ended. */
  async function next(record: CrawlRecord): Promise<boolean> {
    const { settings, stats } = record;
    const isFull = settings.maxScreens > 0 && (stats.screens ?? 0) >= settings.maxScreens;
    if (isFull || !record.queue.length) {
      if (record.queue.length) report.warn('screen_limit_reached');
      const wasLost = !stats.screens && record.runs.length > 1 && !record.failures;
      if (wasLost) report.warn('הסריקה התחדשה עם תור ריק — המצב אבד באמצע (ככל הנראה הדפדפן סגר את הרקע)');
      await ends.finish(wasLost ? 'interrupted' : 'completed');
      return false;
    }
    await settling.ensureWindow();
    await seal.attach();
    if (!seal.isAttached()) await seal.registerHook();
    await seal.registerFillGuard();

    const item = queue.takeNext();
    const [{ normalized }, template] = [normalizeUrl(item.url), kindOfPage(item.url)];
    if (record.visited[normalized]) return true;
    const isOutside = !sameOrigin(item.url, record.allowedOrigins) || queue.isUnsafeNavigation(item.url);
    if (failedPages.isHopeless(item)) report.warn(`source_kind_skipped: ${template}`);
    if (
      isOutside ||
      failedPages.isHopeless(item) ||
      queue.templateLimitReached(template) ||
      queue.wasSeenEnough(item)
    ) {
      crawl.count('skipped');
      return true;
    }
    record.visited[normalized] = true;
    record.templates[template] = (record.templates[template] ?? 0) + 1;
    record.current = item.url;
    record.inFlight = item;
    report.phase('opening', item.url);
    const path = item.url.replace(record.origin, '').slice(0, 70);
    report.say('nav', `פותח: ${path || '/'}`, `עומק ${item.depth}`);
    await crawl.save();
    await walk(item, normalized);
    record.inFlight = null;
    await crawl.save();
    // waits only a short time for the platform's advice about the queue; advice that comes later is still used
    if (crawl.isRunning()) await Promise.race([consultAdvisor().catch(() => {}), pause(MOST_ADVICE_MS)]);
    await pause(settings.delayMs);
    return true;
  }

  return async function runLoop() {
    const { record } = crawl;
    if (crawl.isWalking || !record) return;
    crawl.isWalking = true;
    host.keepAlive();
    try {
      await resumeCrawl(record);
      while (crawl.isRunning() && (await next(record)));
    } catch (failure) {
      crawl.count('errors');
      stop(record, messageOf(failure));
      await crawl.keep();
    } finally {
      await ends.publishPause().catch(async (failure: unknown) => {
        // keeps the reason for the pause, which is more important than this failure
        if (!crawl.lastError) crawl.fail(failure);
        await crawl.keep();
      });
      crawl.isWalking = false;
      host.release();
    }
  };
}
