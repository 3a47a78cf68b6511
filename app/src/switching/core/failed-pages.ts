// Decides what happens when a page fails. If only this page fails, it is tried once more at the end and then skipped.
// If the whole application, the platform or the window fails, the capture pauses.
import { messageOf } from '../../shared/error-mark.ts';
import type { Crawl, CrawlItem } from './crawl-record.ts';
import type { Report } from './report.ts';
import type { Settling } from './settling.ts';
import { folderOf, kindOfPage, normalizeUrl } from './url-identity.ts';

/** Failures of the platform or the window, after which the capture pauses without trying another page. */
const OF_THE_CAPTURE =
  /upload|^capture tab closed$|^source_window_closed$|^(?:sign_in_required|capture_session_ended)$/;

/** The browser's error when an address is a download instead of a page. The previous page then stays in the window. */
const SAVED = 'ERR_ABORTED';

/**
 * After this many failures of a kind of page that has never loaded, no further page of this kind is tried. HTTP errors
 * count less, since they may concern only one record.
 */
const ENOUGH_FAILED = 2;
const ENOUGH_REFUSED = 5;

export type FailedPages = ReturnType<typeof makeFailedPages>;

export function makeFailedPages(crawl: Crawl, report: Report, settling: Settling) {
  /** Loads pages that worked before, one after the other. Returns "" as soon as one loads, or else the last failure. */
  async function failureOfAll(known: string[]): Promise<string> {
    let failure = '';
    for (const url of known) {
      try {
        await settling.navigate({ url });
        return '';
      } catch (again) {
        failure = messageOf(again);
      }
    }
    return failure;
  }

  function noteFailedKind({ url }: CrawlItem, reason: string) {
    const { failedKinds = {}, alike = {} } = crawl.now;
    const kind = kindOfPage(url);
    if (kind in alike) return; // pages of this kind have loaded before
    const weight = reason.startsWith('source_http_') ? ENOUGH_FAILED / ENOUGH_REFUSED : 1;
    crawl.now.failedKinds = { ...failedKinds, [kind]: (failedKinds[kind] ?? 0) + weight };
  }

  return {
    /** Notes a loaded page. The first and the last one serve to test later whether the application still works. */
    notePage({ url }: CrawlItem) {
      const { proven = [], passwordPages = {}, failedKinds, redirects = {} } = crawl.now;
      const { normalized, template } = normalizeUrl(url);
      delete failedKinds?.[kindOfPage(url)];
      // notes the page to which a link has redirected: opening the link again might turn on a filter for all lists
      const reached = redirects[normalized] ?? url;
      if (!passwordPages[template]) crawl.now.proven = [reached, ...proven.slice(-1)];
    },
    isHopeless: ({ url }: CrawlItem): boolean =>
      (crawl.now.failedKinds?.[kindOfPage(url)] ?? 0) >= ENOUGH_FAILED,
    /** Returns why the capture must pause, or whether the page is skipped from now on. */
    async judge(item: CrawlItem, reason: string): Promise<{ pause: string } | { isPassedOver: boolean }> {
      const { normalized, template } = normalizeUrl(item.url);
      const { proven = [], passwordPages = {}, failures = {} } = crawl.now;
      if (OF_THE_CAPTURE.test(reason)) return { pause: reason };
      // a download gives this error, but so does a window that closes, so this also checks that the capture is running
      if (reason === SAVED && crawl.isRunning() && (await settling.leftFor(item).catch(() => ''))) {
        const folder = folderOf(item.url);
        const holdsPages = Object.keys(crawl.now.screenIds).some((key) => folderOf(key) === folder);
        if (!holdsPages)
          crawl.now.files = { ...crawl.now.files, [folder]: (crawl.now.files?.[folder] ?? 0) + 1 };
        return { isPassedOver: true };
      }
      const ofKind = `kind:${template}`;
      const isKnown = normalized in failures || failures[ofKind] === reason;
      const asks = reason === 'source_login' && !(await settling.leftFor(item).catch(() => 'gone'));

      const ofAll = await failureOfAll(proven);
      // the owner has stopped the capture, which may have caused the failure
      if (!crawl.isRunning()) return { isPassedOver: false };
      // if no page has loaded before, there is nothing to compare with, so the capture pauses after the first failure
      if (ofAll || (!proven.length && !isKnown)) return { pause: ofAll || reason };
      if (asks && !passwordPages[template]) {
        // other pages still load, so the owner is signed in and this page itself asks for a password
        crawl.now.passwordPages = { ...passwordPages, [template]: true };
        return { isPassedOver: false };
      }
      noteFailedKind(item, reason);
      crawl.now.failures = { ...failures, [normalized]: reason, ...(isKnown && { [ofKind]: reason }) };
      if (isKnown) report.warn(`source_page_skipped:${reason}: ${item.url}`);
      return { isPassedOver: isKnown };
    },
  };
}
