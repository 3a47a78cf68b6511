// The walk: one address after the other, a whole depth before the next.
import type { Advisor } from './advisor.ts';
import { pause, textOf, type Crawl, type CrawlItem, type CrawlRecord } from './crawl-record.ts';
import type { CaptureHost } from './host.ts';
import type { Queue } from './queue.ts';
import type { Report } from './report.ts';
import type { Seal } from './seal.ts';
import type { Settling } from './settling.ts';
import { normalizeUrl, sameOrigin } from './url-identity.ts';

/** What lies with the page itself: met again after the owner has resumed, it is passed over. */
const OF_THE_PAGE =
  /^source_(?:http_\d+|blank|still_loading|visual_unstable|redirect_out_of_scope|login|readiness_unavailable|screenshot_unavailable|screen_refused)$/;

const MOST_ADVICE_MS = 3000;

const pauseReasons: Record<string, string> = {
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
  ends: { finish(status: string): Promise<unknown>; publishPause(): Promise<void> },
) {
  /** As if it had never been taken. */
  function giveBack(item: CrawlItem, record: CrawlRecord) {
    const { normalized, template } = normalizeUrl(item.url);
    const reached = record.redirects?.[normalized];
    delete record.visited[normalized];
    if (reached) delete record.visited[reached];
    record.templates[template] = Math.max(0, (record.templates[template] ?? 0) - 1);
    record.queue = record.queue.filter(({ url }) => normalizeUrl(url).normalized !== normalized);
    record.queue.unshift(item);
  }

  async function takeUpAgain(record: CrawlRecord) {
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

  /** Whether a page that asks for a sign-in does so by itself, and not because the session has run out. */
  const standsAtItem = async ({ url }: CrawlItem) =>
    normalizeUrl((await settling.tab().catch(() => ({ url: '' }))).url).normalized ===
    normalizeUrl(url).normalized;

  /** True when the page is passed over, since it has failed in just this way before. */
  async function passesOver(item: CrawlItem, reason: string, record: CrawlRecord): Promise<boolean> {
    const { normalized, template } = normalizeUrl(item.url);
    if (!OF_THE_PAGE.test(reason) || (reason === 'source_login' && !(await standsAtItem(item)))) return false;
    const failures = (record.failures ??= {});
    const ofKind = `kind:${template}`;
    const isKnown = failures[normalized] === reason || failures[ofKind] === reason;
    failures[normalized] = reason;
    if (!isKnown) return false;
    failures[ofKind] = reason;
    return true;
  }

  async function walk(item: CrawlItem, normalized: string) {
    const record = crawl.now;
    try {
      await walkScreen(item, normalized);
    } catch (failure) {
      const reason = textOf(failure);
      const wasStopped = reason === 'capture_interrupted' && record.status !== 'running';
      if (!wasStopped) {
        crawl.count('errors');
        report.say('error', `שגיאה: ${reason.slice(0, 80)}`);
        if (await passesOver(item, reason, record)) {
          report.warn(`source_page_skipped:${reason}`);
          crawl.count('skipped');
          return;
        }
        crawl.fail(failure);
        record.status = record.status === 'stopped' ? 'stopped' : 'paused';
        record.pause_reason = pauseReasons[reason] ?? 'capture_failed';
      }
      giveBack(item, record);
    }
  }

  /** False at the end of the crawl. */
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
    if (!seal.isAttached() && !seal.hasHook()) await seal.registerHook();
    await seal.registerFillGuard();

    record.queue.sort((one, other) => one.depth - other.depth);
    const item = record.queue.shift()!;
    const { normalized, template } = normalizeUrl(item.url);
    if (record.visited[normalized]) return true;
    const isOutside = !sameOrigin(item.url, record.allowedOrigins) || queue.isUnsafeNavigation(item.url);
    if (isOutside || queue.templateLimitReached(template) || queue.wasSeenEnough(item)) {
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
    // it only ever helps: one that takes its time orders what is left then, and holds up neither the walk nor a pause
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
      await takeUpAgain(record);
      while (crawl.isRunning() && (await next(record)));
    } catch (failure) {
      crawl.fail(failure);
      if (crawl.record) {
        crawl.count('errors');
        Object.assign(crawl.record, { status: 'paused', pause_reason: 'capture_failed' });
        await crawl.save().catch(() => {}); // the reason stays in memory
      }
    } finally {
      await ends.publishPause().catch(async (failure: unknown) => {
        crawl.fail(failure);
        await crawl.save().catch(() => {});
      });
      crawl.isWalking = false;
      host.release();
    }
  };
}
