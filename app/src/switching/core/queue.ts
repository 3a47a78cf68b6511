// What is left to walk: which addresses may join, and which are the same screen.
import type { Crawl, CrawlItem, Via } from './crawl-record.ts';
import { parseUrl } from './parse-url.ts';
import type { Report } from './report.ts';
import { isUnsafeUrl } from './safety.ts';
import { requestGuard } from './seal-rules.ts';
import { hashString, normalizeUrl, recordIds, sameOrigin } from './url-identity.ts';
import { carriesCredential } from '../source-address.ts';

const MOST_ITEMS = 2000;

/** A list offers an order and a filter for each of its orders and filters, without an end. */
const MOST_VIEWS = 8;

interface LinkedScreen {
  key: string;
  meta: {
    title: string;
    headings: { text: string }[];
    tables: { columns: { header: string }[] }[];
    nav: { href: string }[];
    interactive: { kind: string; href: string; high_stakes: boolean }[];
    frames_meta?: unknown;
  };
  frameLinks: string[];
}

export type Queue = ReturnType<typeof makeQueue>;

export function makeQueue(crawl: Crawl, report: Report) {
  /** Also what the window itself would refuse: queued, it would stop the crawl. */
  const isUnsafeNavigation = (address: string) => {
    const url = parseUrl(address);
    if (!url || carriesCredential(url) || isUnsafeUrl(address)) return true;
    return requestGuard({ method: 'GET', url: address }).allow !== true;
  };

  function templateLimitReached(template: string): boolean {
    const { settings, templates } = crawl.now;
    const isReached = settings.templateSamples > 0 && (templates[template] ?? 0) >= settings.templateSamples;
    if (isReached) report.warn('template_sample_limit');
    return isReached;
  }

  /** An address without what its query says of it, but for a record's id. */
  const pathOf = (address: string) => {
    const url = parseUrl(address);
    if (!url) return address;
    return [url.origin + url.pathname, normalizeUrl(address).hashRoute, ...recordIds(url)].join(' ');
  };

  /** Whether the query of an address chooses only how a page is shown, or what it is, tells what was seen there so far. */
  function noteView({ title, headings, tables }: LinkedScreen['meta'], { url }: CrawlItem) {
    const columns = tables.flatMap((table) => table.columns.map(({ header }) => header));
    const names = [title, ...headings.map(({ text }) => text), ...columns];
    const look = hashString(names.join('\n').replace(/\d+/g, ''));
    const views = (crawl.now.views ??= {});
    const path = pathOf(url);
    const earlier = (views[path] ??= { look, count: 0 });
    earlier.count++;
    if (earlier.look !== look) earlier.look = '';
  }

  function queueRoute(url: string, item: CrawlItem, parent: string, via: Via): boolean {
    const { visited, allowedOrigins, queue, settings } = crawl.now;
    const { normalized, template } = normalizeUrl(url);
    if (!normalized || visited[normalized]) return false;
    if (!sameOrigin(url, allowedOrigins) || isUnsafeNavigation(url)) return false;
    if (queue.some((one) => normalizeUrl(one.url).normalized === normalized)) return false;
    if (settings.maxDepth > 0 && item.depth >= settings.maxDepth) {
      report.warn('depth_limit_reached');
      return false;
    }
    if (templateLimitReached(template)) return false;
    if (queue.length >= MOST_ITEMS) {
      report.warn('queue_limit_reached');
      return false;
    }
    queue.push({ url, depth: item.depth + 1, parent, via });
    return true;
  }

  return {
    isUnsafeNavigation,
    templateLimitReached,
    queueRoute,
    /** Whether this address has shown the same page so often that one more query tells nothing new. */
    wasSeenEnough({ url }: CrawlItem): boolean {
      const { look = '', count = 0 } = crawl.now.views?.[pathOf(url)] ?? {};
      const isEnough = look !== '' && count >= MOST_VIEWS;
      if (isEnough) report.warn('page_view_limit');
      return isEnough;
    },
    enqueueFrom({ key, meta, frameLinks }: LinkedScreen, item: CrawlItem): number {
      const links = meta.interactive.filter(({ kind, high_stakes }) => kind === 'link' && !high_stakes);
      const found = new Set([...meta.nav, ...links].map(({ href }) => href).filter(Boolean));
      for (const link of frameLinks) found.add(link);
      noteView(meta, item);
      return [...found].filter((url) => queueRoute(url, item, key, { label: '', kind: 'link' })).length;
    },
  };
}
