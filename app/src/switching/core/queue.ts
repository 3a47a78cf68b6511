// What is left to walk: which addresses may join, and which are the same screen.
import type { Crawl, CrawlItem, Via } from './crawl-record.ts';
import { parseUrl } from './parse-url.ts';
import type { Report } from './report.ts';
import { isUnsafeUrl } from './safety.ts';
import { requestGuard } from './seal-rules.ts';
import { hashString, normalizeUrl, recordIds, sameOrigin, templatePath } from './url-identity.ts';
import { carriesCredential } from '../source-address.ts';

const MOST_ITEMS = 2000;

/**
 * A list offers an order and a filter for each of its orders and filters, without an end. So many views of one kind may
 * look like an earlier one and lead nowhere new.
 */
const MOST_IDLE_VIEWS = 8;

/** Pages of one kind that all look alike, such as records: the others come last, and only while there is time. */
const ENOUGH_ALIKE = 3;
const PATIENCE_MS = 30 * 60_000;

interface LinkedScreen {
  key: string;
  meta: {
    title: string;
    headings: { text: string }[];
    tables: { columns: { header: string }[] }[];
    forms?: object[];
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

  /** Without its numbers, which only count what is shown, unless the address names the page by one. */
  function lookOf({ title, headings, tables }: LinkedScreen['meta'], address: string): string {
    const columns = tables.flatMap((table) => table.columns.map(({ header }) => header));
    const named = new Set(parseUrl(address)?.searchParams.values());
    const text = [title, ...headings.map((heading) => heading.text), ...columns].join('\n');
    return hashString(text.replace(/\d+/g, (number) => (named.has(number) ? number : '')));
  }

  /**
   * A query of one name is a way of viewing of its own, such as the pages of a list; all others count together. The same
   * way through another record shows nothing else: each may carry the order of the list that it was opened from.
   */
  const wayOf = (address: string) => {
    const [name, ...others] = new Set(parseUrl(address)?.searchParams.keys());
    const { origin, pathTemplate, hashRoute } = normalizeUrl(address);
    const kind = `${origin}${pathTemplate} ${templatePath(hashRoute)}`;
    return name && !others.length ? `${kind} ?${name}` : kind;
  };

  /** What it is made of, whatever it says. */
  function noteKind({ tables, forms = [] }: LinkedScreen['meta'], { url }: CrawlItem) {
    const fields = (forms as { fields?: { name?: string }[] }[]).flatMap((form) => form.fields ?? []);
    const parts = [
      ...tables.flatMap(({ columns }) => columns.map(({ header }) => header)),
      '',
      ...fields.map(({ name }) => name),
    ];
    const look = hashString(parts.join('\n').replace(/\d+/g, ''));
    const alike = ((crawl.now.alike ??= {})[normalizeUrl(url).template] ??= { looks: [], times: 0 });
    if (alike.looks.includes(look)) alike.times++;
    else alike.looks.push(look);
  }

  const isRepetition = (url: string) =>
    (crawl.now.alike?.[normalizeUrl(url).template]?.times ?? 0) >= ENOUGH_ALIKE;

  const isView = (address: string) => {
    const url = parseUrl(address);
    return url !== null && url.searchParams.size > recordIds(url).length;
  };

  /** Plain addresses first, then views, then what only repeats, and last what has failed once. */
  function rankOf({ url, depth }: CrawlItem): number[] {
    const { failures = {}, templates } = crawl.now;
    const { normalized, template } = normalizeUrl(url);
    const group = normalized in failures ? 3 : isRepetition(url) ? 2 : isView(url) ? 1 : 0;
    return [group, templates[template] ?? 0, depth];
  }

  /** The place of the item that comes before all others, or after them. */
  function placeOf(isWanted: (difference: number) => boolean): number {
    let [found, best] = [0, [] as number[]];
    for (const [at, item] of crawl.now.queue.entries()) {
      const rank = rankOf(item);
      const difference = rank.map((one, part) => one - best[part]!).find(Boolean) ?? 0;
      if (!at || isWanted(difference)) [found, best] = [at, rank];
    }
    return found;
  }

  function noteView(meta: LinkedScreen['meta'], { url }: CrawlItem, leadsOn: boolean) {
    const views = (crawl.now.views ??= { looks: {}, idle: {} });
    const look = lookOf(meta, url);
    const looks = (views.looks[pathOf(url)] ??= []);
    if (!looks.includes(look)) looks.push(look);
    else if (!leadsOn) views.idle[wayOf(url)] = (views.idle[wayOf(url)] ?? 0) + 1;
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
      if (isView(url)) return false;
      queue.splice(
        placeOf((difference) => difference > 0),
        1,
      );
    }
    queue.push({ url, depth: item.depth + 1, parent, via });
    return true;
  }

  return {
    isUnsafeNavigation,
    templateLimitReached,
    queueRoute,
    /** Each kind of page before a second one of its kind. */
    takeNext: (): CrawlItem =>
      crawl.now.queue.splice(
        placeOf((difference) => difference < 0),
        1,
      )[0]!,
    /** Whether one more look at such a page tells nothing. */
    wasSeenEnough({ url }: CrawlItem): boolean {
      const { views, walkedMs = 0 } = crawl.now;
      const isIdle = (views?.idle[wayOf(url)] ?? 0) >= MOST_IDLE_VIEWS;
      if (isView(url) && isIdle && pathOf(url) in views!.looks) report.warn('page_view_limit');
      else if (isRepetition(url) && walkedMs > PATIENCE_MS) report.warn('template_sample_limit');
      else return false;
      return true;
    },
    enqueueFrom({ key, meta, frameLinks }: LinkedScreen, item: CrawlItem): number {
      const links = meta.interactive.filter(({ kind, high_stakes }) => kind === 'link' && !high_stakes);
      const found = new Set([...meta.nav, ...links].map(({ href }) => href).filter(Boolean));
      for (const link of frameLinks) found.add(link);
      const { visited, queue } = crawl.now;
      const known = new Set([...Object.keys(visited), ...queue.map(({ url }) => url)].map(pathOf));
      const added = [...found].filter((url) => queueRoute(url, item, key, { label: '', kind: 'link' }));
      noteKind(meta, item);
      noteView(
        meta,
        item,
        added.some((url) => !known.has(pathOf(url))),
      );
      return added.length;
    },
  };
}
