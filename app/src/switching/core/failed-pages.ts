// Decides what to do when a page fails. If only this page fails, it is tried once more at the end and then skipped. If
// the whole application, the platform or the window fails, the capture pauses.
import { messageOf } from '../../shared/error-mark.ts';
import type { Crawl, CrawlItem } from './crawl-record.ts';
import type { Report } from './report.ts';
import type { Settling } from './settling.ts';
import { folderOf, kindOfPage, normalizeUrl } from './url-identity.ts';

/** Failures of the platform or the window, for which no other page needs to be tried. */
const OF_THE_CAPTURE =
  /upload|^capture tab closed$|^source_window_closed$|^(?:sign_in_required|capture_session_ended)$/;

/** The browser started a download instead: the address isn't a page, and the previous page stays. */
const SAVED = 'ERR_ABORTED';

/**
 * After so many failures of a kind of page that has never loaded, no more are tried. HTTP errors weigh less, since they
 * may concern one record only.
 */
const ENOUGH_FAILED = 2;
const ENOUGH_REFUSED = 5;

export type FailedPages = ReturnType<typeof makeFailedPages>;

export function makeFailedPages(crawl: Crawl, report: Report, settling: Settling) {
  /** Loads pages that worked before. Returns the failure if none of them loads now; empty if one does. */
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
    /** Keeps the first and the last page that loaded, to test later whether the application still works. */
    notePage({ url }: CrawlItem) {
      const { proven = [], passwordPages = {}, failedKinds } = crawl.now;
      delete failedKinds?.[kindOfPage(url)];
      if (!passwordPages[normalizeUrl(url).template]) crawl.now.proven = [url, ...proven.slice(-1)];
    },
    isHopeless: ({ url }: CrawlItem): boolean =>
      (crawl.now.failedKinds?.[kindOfPage(url)] ?? 0) >= ENOUGH_FAILED,
    /** Returns why the capture must pause, or whether the page is skipped from now on. */
    async judge(item: CrawlItem, reason: string): Promise<{ pause: string } | { isPassedOver: boolean }> {
      const { normalized, template } = normalizeUrl(item.url);
      const { proven = [], passwordPages = {}, failures = {} } = crawl.now;
      if (OF_THE_CAPTURE.test(reason)) return { pause: reason };
      // the browser reports the same failure when the window closes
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
      if (!crawl.isRunning()) return { isPassedOver: false }; // ended by the owner, so the failure says nothing about the page
      // without a page to compare with, the capture pauses once
      if (ofAll || (!proven.length && !isKnown)) return { pause: ofAll || reason };
      if (asks && !passwordPages[template]) {
        // other pages still load, so this page itself asks for a password, like one to change it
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
