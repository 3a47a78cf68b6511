// What is left to walk: which addresses may join, and which are the same screen.
import type { Crawl, CrawlItem, Via } from './crawl-record.ts';
import { parseUrl } from './parse-url.ts';
import type { Report } from './report.ts';
import { isUnsafeUrl } from './safety.ts';
import { requestGuard } from './seal-rules.ts';
import { normalizeUrl, sameOrigin } from './url-identity.ts';
import { carriesCredential } from '../source-address.ts';

const MOST_ITEMS = 2000;

interface LinkedScreen {
  key: string;
  meta: {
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
    enqueueFrom({ key, meta, frameLinks }: LinkedScreen, item: CrawlItem): number {
      const links = meta.interactive.filter(({ kind, high_stakes }) => kind === 'link' && !high_stakes);
      const found = new Set([...meta.nav, ...links].map(({ href }) => href).filter(Boolean));
      for (const link of frameLinks) found.add(link);
      return [...found].filter((url) => queueRoute(url, item, key, { label: '', kind: 'link' })).length;
    },
  };
}
