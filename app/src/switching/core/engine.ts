// Runs a capture from start to end. First the owner signs in to the application, which from "Start" on can only send
// requests that read (`seal-rules.ts`); others are refused and recorded. The crawler captures one screen after the
// other: it waits until the page has settled, reads it, takes pictures and uploads them. Menus come first, then one
// page of each kind, then more pages of known kinds (`queue.ts`). On each page it reads the lists to their end
// (`grid-walk.ts`) and clicks each control once (`probing.ts`). If a click opens something, that is captured as a
// screen. A page that fails is skipped; several in a row pause the capture (`failed-pages.ts`).
//
// The functions that run in the application's page are listed in `page/functions.ts`. The build turns each into source
// text, so variables of their modules last for one call only.
import { makeAdvisor } from './advisor.ts';
import type { CaptureClient } from './client.ts';
import { makeClicks } from './clicks.ts';
import { makeCodeIntelligence } from './code-intelligence.ts';
import { newRecord, openCrawl, type CrawlItem, type Ending } from './crawl-record.ts';
import { makeExploration } from './exploration.ts';
import { makeFailedPages } from './failed-pages.ts';
import type { CaptureHost, Fields } from './host.ts';
import { makeFormFilling } from './form-filling.ts';
import { makeGridHarvest } from './grid-harvest.ts';
import { makeKeptValues } from './kept-values.ts';
import { makeKnownControls } from './known-controls.ts';
import { makeLoop } from './loop.ts';
import { makeNetworkEvidence } from './network-evidence.ts';
import { makeNewCapture } from './new-capture.ts';
import { makeOverlayProbing } from './overlay-probing.ts';
import { makePageCalls } from './page-calls.ts';
import { makePictures } from './pictures.ts';
import { makeProbing } from './probing.ts';
import { makeQueue } from './queue.ts';
import { makeReadout } from './readout.ts';
import { makeReport } from './report.ts';
import { makeScreenCapture } from './screen-capture.ts';
import { makeScreenUpload } from './screen-upload.ts';
import { makeDebugState, makeSeal } from './seal.ts';
import { DEFAULTS, type CrawlSettings } from './settings.ts';
import { makeSettling } from './settling.ts';
import { isEnding, LAST_CALL_MS, makeTelling } from './telling.ts';
import { makeTrying } from './trying.ts';
import { normalizeUrl } from './url-identity.ts';

interface StartOptions {
  startUrl: string;
  label?: string;
  settings?: Partial<CrawlSettings>;
  allowedOrigins?: string[];
}

export function createEngine(host: CaptureHost, client: CaptureClient) {
  const crawl = openCrawl(host);
  const debug = makeDebugState();
  const isAttached = () => debug.tab !== '' && debug.tab === crawl.record?.tabId;
  const report = makeReport(crawl, {
    isAttached,
    isSealed: () => debug.isSealed,
    heard: () => void readout.paintHud(),
  });
  const calls = makePageCalls(crawl, host);
  const readout = makeReadout(crawl, calls, { isAttached, etaSeconds: report.etaSeconds });
  const network = makeNetworkEvidence(crawl, host, client, report, calls, { isAttached });
  const seal = makeSeal(crawl, host, client, report, network, debug);
  const settling = makeSettling(crawl, host, report, calls, network, seal, readout);
  const pictures = makePictures(crawl, host, report, calls, network, seal, settling, readout);
  const queue = makeQueue(crawl, report);
  const upload = makeScreenUpload(crawl, client, report);
  const screens = makeScreenCapture(
    ...([crawl, upload, report, calls, network, seal, settling, pictures, queue] as const),
    makeCodeIntelligence(crawl, host, client, calls, seal, settling, queue),
    readout,
  );
  const clicks = makeClicks(calls, seal, readout);
  const filling = makeFormFilling(crawl, host, report, calls, network, seal, settling, clicks);
  const kept = makeKeptValues(crawl, calls, network, seal);
  const trying = makeTrying(crawl, report, calls, network, seal, settling, clicks, kept);
  const tried = [crawl, report, calls, seal, settling, queue, screens, trying] as const;
  const known = makeKnownControls(crawl);
  const probing = makeProbing(...tried, known, makeOverlayProbing(...tried, known, kept), filling);
  const harvest = makeGridHarvest(
    ...([crawl, report, calls, network, seal, settling, queue, screens, clicks, pictures, kept] as const),
  );
  const explore = makeExploration(crawl, harvest, probing);
  const advisor = makeAdvisor(crawl, client, report);
  const failedPages = makeFailedPages(crawl, report, settling);
  const runLoop = makeLoop(crawl, host, report, seal, settling, queue, walkScreen, advisor, failedPages, {
    finish,
    publishPause,
  });
  let isStarting = false;
  let making: Promise<unknown> = Promise.resolve();
  let walking: Promise<void> = Promise.resolve();

  async function walkScreen(item: CrawlItem, norm: string) {
    const screen = await screens.captureScreen(item, norm);
    // uses the page's present address, since a redirect may have changed it
    if (screen) await explore(screen, { ...item, url: screen.meta.url });
  }

  function walk() {
    if (!crawl.isWalking && crawl.record) walking = runLoop();
    return walking;
  }

  /** Makes the crawl stop waiting for pages, and resolves when it has ended. Running uploads get ten seconds. */
  async function untilWalked() {
    host.stopWaiting(true);
    const limit = setTimeout(client.hangUp, LAST_CALL_MS);
    await walking;
    clearTimeout(limit);
    client.listen();
    host.stopWaiting(false);
  }

  const telling = makeTelling(crawl, client, report, () => {
    if (!crawl.isWalking && crawl.record?.status === 'paused') walking = tellAgain().catch(crawl.fail);
  });
  const newCapture = makeNewCapture(client, telling, host.storage);
  const warnOfGaps = () => host.diagnostics().forEach((gap) => report.warn(gap));

  async function tellAgain() {
    const { untold } = crawl.now;
    if (!untold) return;
    if (isEnding(untold)) return void (await finish(untold));
    // if this call fails, it is repeated until the platform has confirmed the pause
    await telling.tell('paused').then(crawl.keep, () => {});
  }

  async function publishPause() {
    const { record } = crawl;
    if (record?.status !== 'paused') return;
    if (record.pause_reason) host.onPaused(record.pause_reason, crawl.lastError);
    // the platform has to be told that the capture has ended, not that it is paused
    if (isEnding(record.untold)) return;
    warnOfGaps();
    await telling.tell('paused');
  }

  async function finish(finalStatus: Ending) {
    const { record } = crawl;
    if (!record) return report.status();
    const isOwnEnd = crawl.isRunning();
    /** Whether the owner has paused or finished the capture while this function was waiting. */
    const wasTaken = () => isOwnEnd && !crawl.isRunning();
    warnOfGaps();
    if (finalStatus === 'completed' && isOwnEnd && record.stats.screens)
      await advisor.finalAudit().catch(() => {}); // a failure doesn't matter, since this is only advice
    if (wasTaken()) return report.status();
    try {
      await telling.tell(finalStatus);
    } catch (failure) {
      if (wasTaken()) {
        // the owner paused the capture at its very end, so it mustn't end now
        if (record.status === 'paused') delete record.untold;
        return report.status();
      }
      Object.assign(record, { status: 'paused', pause_reason: 'finalize_failed' });
      crawl.fail(failure);
      await crawl.keep();
      return report.status();
    }
    if (record.settings.hud) await readout.remove();
    seal.stopListening();
    // closes the window before `detach` ends the interception of requests, so that the page's last writes are refused
    if (record.windowId) await host.windows.remove(record.windowId).catch(() => {});
    await seal.unregisterScripts();
    if (seal.fillDisabled()) report.warn(`מילוי טפסים היה כבוי: ${seal.fillDisabled()}`);
    await seal.detach();
    report.say('done', `הסתיים: ${finalStatus}`);
    report.phase('finished', finalStatus);
    const summary: Fields = { ...report.statusOf(record), status: finalStatus };
    await host.onFinished(summary);
    await crawl.clear();
    await Promise.resolve(host.notify('הסריקה הסתיימה', endingOf(summary))).catch(() => {});
    return summary;
  }

  return {
    async start({ startUrl, label = '', settings = {}, allowedOrigins = [] }: StartOptions) {
      if (isStarting || crawl.record || crawl.isWalking)
        throw new Error('finish the current capture before starting another');
      isStarting = true;
      try {
        const { origin, host: name } = new URL(startUrl);
        const mayRead = await host.permissions.contains({ origins: [`${origin}/*`] }).catch(() => false);
        if (!mayRead) throw new Error(`no site access to ${origin} — allow the extension on this site first`);
        const merged = { ...DEFAULTS, ...settings };
        const made = newCapture(origin, label || name, merged);
        making = made;
        const captureId = await made;
        crawl.lastError = '';
        crawl.record = newRecord({
          captureId,
          origin,
          allowedOrigins: [...new Set([origin, ...allowedOrigins])],
          settings: merged,
          startUrl,
        });
        await crawl.keep();
        void walk();
        return report.status();
      } finally {
        isStarting = false;
      }
    },
    async pause() {
      if (crawl.record && crawl.record.status === 'running') {
        crawl.record.status = 'paused';
        report.say('control', 'הושהה');
        client.interrupt(); // running uploads are ended at once, since the present page is captured again anyway
        telling.interrupt();
        await crawl.keep();
      }
      await untilWalked(); // the platform is told of the pause when the crawl has stopped
      return report.status();
    },
    /** Notes why the capture is paused. This doesn't stop the owner from resuming it, even at the same moment. */
    async notePause(reason: string) {
      const { record } = crawl;
      if (record?.status !== 'paused') return;
      record.pause_reason = reason;
      await crawl.keep();
    },
    async resume() {
      if (crawl.record?.status !== 'paused') return report.status();
      telling.interrupt();
      await untilWalked();
      const { record } = crawl;
      if (record?.status !== 'paused') return report.status();
      if (isEnding(record.untold)) record.pause_reason = ''; // the capture was about to end, but the owner continues it
      await telling.tell('running').catch(async (failure: unknown) => {
        await crawl.keep(); // the platform may have received the new status although the call failed
        throw failure;
      });
      Object.assign(record, { status: 'running', pause_reason: '' });
      crawl.lastError = '';
      await crawl.keep();
      void walk();
      return report.status();
    },
    async stop() {
      if (!crawl.record) return { active: false as const };
      if (crawl.record.status === 'paused') telling.interrupt();
      crawl.record.status = 'stopped';
      await crawl.keep();
      await untilWalked(); // uploads that are running may finish, because they aren't sent again
      const untold = crawl.record?.untold;
      await finish(isEnding(untold) ? untold : 'stopped');
      if (crawl.record?.pause_reason) host.onPaused(crawl.record.pause_reason, crawl.lastError);
      return { active: false as const };
    },
    status: report.status,
    async ensureRunning() {
      if ((await crawl.load())?.status === 'running') void walk();
    },
    async load() {
      const record = await crawl.load();
      telling.later(0);
      return record;
    },
    /** Resolves when the platform has answered the last request for a new capture, or that request has failed. */
    untilMade: () => making.catch(() => {}),
    leave: telling.end,
    /** Whether pages of this kind ask even a signed-in owner for a password, such as a page to change the password. */
    knowsAsPasswordPage: (url: string) => normalizeUrl(url).template in (crawl.record?.passwordPages ?? {}),
  };
}

function endingOf(summary: Fields): string {
  const { captured, network, assets, writes_blocked, clicks_blocked } = summary as Record<string, number>;
  const more = [
    [writes_blocked, 'כתיבות נחסמו'],
    [clicks_blocked, 'פקדים דולגו'],
  ].flatMap(([count, what]) => (count ? ` · ${count} ${what}` : []));
  return `${captured} מסכים, ${network} קריאות רשת, ${assets} נכסים${more.join('')}`;
}
