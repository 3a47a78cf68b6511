// Whose fault it is that a page can't be had. The page's own: it is tried once more at the end, and then passed over. The
// whole application's, or ours: the capture pauses.
import { messageOf } from '../../shared/error-mark.ts';
import type { Crawl, CrawlItem } from './crawl-record.ts';
import type { Report } from './report.ts';
import type { Settling } from './settling.ts';
import { folderOf, kindOfPage, normalizeUrl } from './url-identity.ts';

/** The platform, or the window itself, which no other page can disprove. */
const OF_THE_CAPTURE =
  /upload|^capture tab closed$|^source_window_closed$|^(?:sign_in_required|capture_session_ended)$/;

/** The browser wanted to save it: no page comes of it, and the one before still stands. */
const SAVED = 'ERR_ABORTED';

/** After so many of a kind that has never come, no further one is tried. What the server says of one record is true of that one. */
const ENOUGH_FAILED = 2;
const ENOUGH_REFUSED = 5;

export type FailedPages = ReturnType<typeof makeFailedPages>;

export function makeFailedPages(crawl: Crawl, report: Report, settling: Settling) {
  /** Why not even the pages come that came before; empty when one does. */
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
    if (kind in alike) return; // others of it have come
    const weight = reason.startsWith('source_http_') ? ENOUGH_FAILED / ENOUGH_REFUSED : 1;
    crawl.now.failedKinds = { ...failedKinds, [kind]: (failedKinds[kind] ?? 0) + weight };
  }

  return {
    /** The first and the last page that came: by them it shows later whether the application is still there. */
    notePage({ url }: CrawlItem) {
      const { proven = [], passwordPages = {}, failedKinds } = crawl.now;
      delete failedKinds?.[kindOfPage(url)];
      if (!passwordPages[normalizeUrl(url).template]) crawl.now.proven = [url, ...proven.slice(-1)];
    },
    isHopeless: ({ url }: CrawlItem): boolean =>
      (crawl.now.failedKinds?.[kindOfPage(url)] ?? 0) >= ENOUGH_FAILED,
    /** Answers why the capture must pause, or whether the page is passed over from now on. */
    async judge(item: CrawlItem, reason: string): Promise<{ pause: string } | { isPassedOver: boolean }> {
      const { normalized, template } = normalizeUrl(item.url);
      const { proven = [], passwordPages = {}, failures = {} } = crawl.now;
      if (OF_THE_CAPTURE.test(reason)) return { pause: reason };
      // the window ends a load in the same way as it closes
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
      if (!crawl.isRunning()) return { isPassedOver: false }; // cut off by the owner, it says nothing
      // with nothing to compare it with, the owner is asked once
      if (ofAll || (!proven.length && !isKnown)) return { pause: ofAll || reason };
      if (asks && !passwordPages[template]) {
        // all else still comes: the page itself wants a password, as the one to change it does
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
