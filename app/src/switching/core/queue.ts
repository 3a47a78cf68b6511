// What is left to walk: which addresses may join, and which are the same screen.
import type { Crawl, CrawlItem, Via } from './crawl-record.ts';
import { parseUrl } from './parse-url.ts';
import type { Report } from './report.ts';
import { isUnsafeUrl } from './safety.ts';
import { requestGuard } from './seal-rules.ts';
import { hashString, normalizeUrl, sameOrigin } from './url-identity.ts';
import { carriesCredential } from '../source-address.ts';

const MOST_ITEMS = 2000;

/** Each order and filter of a list offers more of them, without an end. */
const MOST_VIEWS = 24;

interface LinkedScreen {
  key: string;
  meta: {
    title: string;
    headings: { text: string }[];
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

  /** The page that a screen shows, whatever its query: a list in any order. Counted once for each kind of query. */
  function pageOf({ title, headings }: LinkedScreen['meta'], { url }: CrawlItem): string {
    const { template, origin, pathTemplate, hashRoute } = normalizeUrl(url);
    const names = [title, ...headings.map(({ text }) => text)].join('\n');
    const page = hashString([origin + pathTemplate, hashRoute, names].join('\n'));
    const views = (crawl.now.views ??= {});
    if (crawl.now.templates[template] === 1) views[page] = (views[page] ?? 0) + 1;
    return page;
  }

  const isViewOf = (address: string, { url }: CrawlItem) => {
    const [one, other] = [normalizeUrl(address), normalizeUrl(url)];
    return (
      one.origin === other.origin && one.pathTemplate === other.pathTemplate && one.hashRoute === other.hashRoute
    );
  };

  function queueRoute(url: string, item: CrawlItem, parent: string, via: Via, viewOf?: string): boolean {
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
    queue.push({ url, depth: item.depth + 1, parent, via, ...(viewOf && { viewOf }) });
    return true;
  }

  return {
    isUnsafeNavigation,
    templateLimitReached,
    queueRoute,
    /** Whether the list that led here was seen in so many ways that one more tells nothing new. */
    wasSeenEnough({ viewOf }: CrawlItem): boolean {
      const isEnough = viewOf !== undefined && (crawl.now.views?.[viewOf] ?? 0) >= MOST_VIEWS;
      if (isEnough) report.warn('list_view_limit');
      return isEnough;
    },
    enqueueFrom({ key, meta, frameLinks }: LinkedScreen, item: CrawlItem): number {
      const links = meta.interactive.filter(({ kind, high_stakes }) => kind === 'link' && !high_stakes);
      const found = new Set([...meta.nav, ...links].map(({ href }) => href).filter(Boolean));
      for (const link of frameLinks) found.add(link);
      const page = pageOf(meta, item);
      const viewOf = (url: string) => (isViewOf(url, item) ? page : undefined);
      return [...found].filter((url) => queueRoute(url, item, key, { label: '', kind: 'link' }, viewOf(url)))
        .length;
    },
  };
}
