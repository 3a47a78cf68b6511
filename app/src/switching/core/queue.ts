// The queue of pages to capture: which addresses are added, opened next, or skipped as nothing new.
import type { Crawl, CrawlItem, Via } from './crawl-record.ts';
import { isNameInQuery, makeNamedRecords } from './named-records.ts';
import { parseUrl } from './parse-url.ts';
import type { Report } from './report.ts';
import { isDestructiveLabel, isSignOutLabel, isUnsafeUrl, opensForm, isDismissal } from './safety.ts';
import { requestGuard } from './seal-rules.ts';
import {
  asRead,
  folderOf,
  hashString,
  kindOfPage,
  normalizeUrl,
  recordIds,
  recordOf,
  sameOrigin,
  templatePath,
  withoutNumbers,
} from './url-identity.ts';
import { carriesCredential } from '../source-address.ts';

const MOST_ITEMS = 2000;

/**
 * After this many views that showed nothing new, no more are opened, since the filters of a list can be combined
 * endlessly. A view is the same page with another query in its address.
 */
const MOST_IDLE_VIEWS = 8;

/** After this many similar pages of one kind, such as orders, the kind's other pages come last. */
const ENOUGH_ALIKE = 3;
/** The same for pages of records with names, such as /projects/bakery/orders. */
const ENOUGH_RECORDS = 2;
/** When the capture has run this long, pages that probably look like captured ones are skipped. */
const LATE_MS = 10 * 60_000;
/**
 * When the capture has run this long, a page is opened only if it may have new columns or fields: even a large
 * application should take less than an hour.
 */
const VERY_LATE_MS = 30 * 60_000;

/** If this many pages with different names link to a page, the link belongs to the application's menu. */
const ENOUGH_LEADING = 3;

/** Addresses of files, which the browser would download or display by itself. */
const FILE =
  /\.(?:png|jpe?g|gif|webp|svg|ico|tsv|ics|rss|atom|xml|json|txt|log|gz|tar|mp[34])$|\/(?:rss|atom|ical|ics)(?:\/|$)/i;
/** Addresses with a token against forged requests. Only requests that change something need such a token. */
const GUARDED = /[?&;][\w-]*(?:tok|csrf|nonce)=/i;
/** If this many addresses of a folder were files, all addresses of the folder count as files. */
const ENOUGH_FILES = 2;

/** A parameter chooses the page, as `action` in /?action=rights, if this many of its values showed different pages. */
const ENOUGH_CHOSEN = 3;

/** The group of addresses with a query, which mostly show a known page in another way. See `groupOf`. */
const VIEWS = 2;

/** The names of parameters that only choose how a list is drawn, as in "?mode=grid". */
const DRAWN_BY = /(?:mode|view|layout|display|style)$/i;
const DRAWN_AS =
  /^(?:list|grid|table|tiles?|cards?|icons?|thumb(?:nail)?s?|gallery|compact)(?:[-_ ]?view)?$/i;

interface Link {
  label: string;
  href: string;
}

interface LinkedScreen {
  key: string;
  meta: {
    state?: unknown;
    title: string;
    headings: { text: string }[];
    tables: { columns: { header: string }[] }[];
    forms?: object[];
    nav: Link[];
    interactive: (Link & { kind: string; high_stakes: boolean; unread?: true })[];
  };
  frameLinks: string[];
}

export type Queue = ReturnType<typeof makeQueue>;

export function makeQueue(crawl: Crawl, report: Report) {
  const namedRecords = makeNamedRecords(crawl);

  /** Whether opening the address may do harm, or would be refused by the window, which would stop the crawl. */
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

  /** The address without its query. Ids of records in the query are kept. */
  const pathOf = (address: string) => {
    const url = parseUrl(asRead(address));
    if (!url) return address;
    return [url.origin + url.pathname, normalizeUrl(address).hashRoute, ...recordIds(url)].join(' ');
  };

  /** What a page consists of, without its content: the columns of its tables and the fields of its forms. */
  function partsOf({ tables, forms = [] }: Pick<LinkedScreen['meta'], 'tables' | 'forms'>): string[] {
    const fields = (forms as { fields?: { name?: string }[] }[]).flatMap((form) => form.fields ?? []);
    const columns = tables.flatMap((table) => table.columns.map(({ header }) => header));
    return [...columns, '', ...fields.map(({ name = '' }) => name)];
  }

  /** Identifies a page by its kind, columns and fields. The same for addresses that differ only in their query. */
  const structureOf = (address: string, meta: Pick<LinkedScreen['meta'], 'tables' | 'forms'>) =>
    hashString(withoutNumbers([kindOf(address), ...partsOf(meta)].join('\n')));

  const namesOf = (meta: LinkedScreen['meta']) => [meta.title, ...meta.headings.map(({ text }) => text)];
  const allOf = (meta: LinkedScreen['meta']) => [...namesOf(meta), ...partsOf(meta)].join('\n');

  /**
   * Identifies what a page looks like, by its titles, columns and fields. Leaves out numbers, which mostly count rows,
   * unless the address has them.
   */
  function lookOf(meta: LinkedScreen['meta'], address: string): string {
    const named = new Set(parseUrl(asRead(address))?.searchParams.values());
    return hashString(allOf(meta).replace(/\d+/g, (number) => (named.has(number) ? number : '')));
  }

  /** Like `kindOfPage`, but without the query: addresses that differ only in their query are of one kind here. */
  const kindOf = (address: string) => {
    const { origin, pathTemplate, hashRoute } = normalizeUrl(address);
    return `${origin}${pathTemplate} ${templatePath(hashRoute)}`;
  };

  const pairsOf = (address: string) => [...(parseUrl(asRead(address))?.searchParams ?? [])];

  /**
   * Returns the parameters by which an address shows another view of its page, so that the results of each can be
   * counted. If the address has only one parameter, it is that one, such as the number of a list's page. Of several, it
   * is those with new values: `do=admin&page=users` is another page than `do=admin&page=rights`, while the ways to sort
   * and filter a list soon only combine known values. Views of different records are counted together, because each
   * link to a record may also say how its list is sorted.
   */
  function parametersOf(address: string): string[] {
    const [kind, pairs] = [kindOf(address), pairsOf(address)];
    if (pairs.length === 1) return [`${kind} ?${pairs[0]![0]}`];
    const said = crawl.now.views?.said ?? {};
    const fresh = pairs.filter(([name, value]) => !said[`${kind} ?${name}=${value}`]);
    return fresh.length ? [...new Set(fresh.map(([name]) => `${kind} &${name}`))] : [kind];
  }

  function noteKind(meta: LinkedScreen['meta'], { url }: CrawlItem) {
    const look = structureOf(url, meta);
    const alike = ((crawl.now.alike ??= {})[kindOfPage(url)] ??= { looks: [], times: 0 });
    if (alike.looks.includes(look)) alike.times++;
    else alike.looks.push(look);
    if (!isView(url) || isNameInQuery(url)) namedRecords.note(url, allOf(meta), partsOf(meta).join('\n'));
  }

  function noteLinks(meta: LinkedScreen['meta'], links: Set<string>, { url }: CrawlItem) {
    const ledFrom = (crawl.now.ledFrom ??= {});
    const page = [hashString(namesOf(meta).join('\n').replace(/\d+/g, '')), structureOf(url, meta)];
    for (const kind of new Set([...links].map(kindOfPage))) {
      const pages = (ledFrom[kind] ??= []);
      const isLike = pages.some((one) => one.some((part, at) => part === page[at]));
      if (pages.length < ENOUGH_LEADING && !isLike) pages.push(page);
    }
  }

  /**
   * Whether the application's menu links to the page, and the page may show something new. If a page of its kind was
   * captured, it doesn't count, since a menu may list many records. Nor does another view of a page if similar views
   * were seen: the link's address may contain that of the present page, and so always differ.
   */
  function isNewInMenu(url: string): boolean {
    const { ledFrom = {}, templates } = crawl.now;
    const kind = kindOfPage(url);
    if (templates[kind] || (ledFrom[kind]?.length ?? 0) < ENOUGH_LEADING) return false;
    return !isView(url) || timesAlike(url) < ENOUGH_ALIKE;
  }

  const isRepetition = (url: string, enough = ENOUGH_ALIKE) =>
    (crawl.now.alike?.[kindOfPage(url)]?.times ?? 0) >= enough ||
    namedRecords.isSeen(url, Math.min(enough, ENOUGH_RECORDS));

  /** Whether a link would change a record, as "Approve" in an order's menu. "Purchases" in the main menu doesn't. */
  function actsOnRecord({ label, href }: Link): boolean {
    const namesRecord = kindOfPage(href).includes('{id}');
    return namesRecord && isDestructiveLabel(label) && !opensForm(label);
  }

  const isView = (address: string) => {
    const url = parseUrl(asRead(address));
    return url !== null && url.searchParams.size > recordIds(url).length;
  };

  /**
   * Whether a link only draws the same page differently, such as a list as tiles. Not followed: applications often
   * remember the choice, and the owner would find a changed page.
   */
  function onlyRedraws(address: string, from: string): boolean {
    const [to, here] = [address, from].map((one) => parseUrl(asRead(one))?.searchParams);
    if (!to || !here || kindOf(address) !== kindOf(from)) return false;
    const changed = [...new Set([...to.keys(), ...here.keys()])].filter(
      (name) => to.get(name) !== here.get(name),
    );
    const [name = ''] = changed;
    return changed.length === 1 && DRAWN_BY.test(name) && DRAWN_AS.test(to.get(name) ?? '');
  }

  /** How many pages with the same parameters in their address looked like an earlier page. */
  const timesAlike = (url: string) =>
    Math.min(...parametersOf(url).map((parameter) => crawl.now.views?.alike?.[parameter] ?? 0));

  /**
   * Pages of the lowest group are opened first. 0: new pages in a menu. 1: other pages. `VIEWS`: addresses with a
   * query, which mostly show a known page differently. 3: pages of a kind that has brought nothing new or has failed.
   * 4: pages that have failed themselves.
   */
  function groupOf(url: string): number {
    if (normalizeUrl(url).normalized in (crawl.now.failures ?? {})) return 4;
    if (kindOfPage(url) in (crawl.now.failedKinds ?? {})) return 3;
    if (isNewInMenu(url)) return 0;
    return isRepetition(url) ? 3 : isView(url) ? VIEWS : 1;
  }

  function rankOf({ url, depth }: CrawlItem): number[] {
    const group = groupOf(url);
    // views that may show something new come first, then those of pages with few views, so that pages take turns
    const ofView =
      group === VIEWS ? [timesAlike(url), crawl.now.views?.looks[pathOf(url)]?.length ?? 0] : [0, 0];
    return [group, ...ofView, crawl.now.templates[kindOfPage(url)] ?? 0, depth];
  }

  /**
   * Finds the item with the lowest rank, which is opened next, or the one with the highest. Returns its position in the
   * queue. `isWanted` gets the difference between an item's rank and that of the item found so far.
   */
  function placeOf(isWanted: (difference: number) => boolean): number {
    let [found, best] = [0, [] as number[]];
    for (const [at, item] of crawl.now.queue.entries()) {
      const rank = rankOf(item);
      const difference = rank.map((one, part) => one - best[part]!).find(Boolean) ?? 0;
      if (!at || isWanted(difference)) [found, best] = [at, rank];
    }
    return found;
  }

  /** The pages whose links and contents were already noted. If such a page is captured again, it isn't noted again. */
  const counted = new Set<string>();

  const isLate = (limit = LATE_MS) => (crawl.now.walkedMs ?? 0) > limit;

  /** Whether a parameter that chooses the page has a value that wasn't seen yet. */
  const choosesNewPage = (url: string) =>
    pairsOf(url).some(([name, value]) => {
      const pages = crawl.now.views?.chosen?.[`${kindOf(url)} ?${name}`] ?? {};
      const [values, different] = [Object.keys(pages).length, new Set(Object.values(pages)).size];
      return !(value in pages) && different >= ENOUGH_CHOSEN && different > values / 2;
    });

  /** Whether the same page would show nothing new with another query in its address. */
  function wasViewedEnough(url: string): boolean {
    if (!isLate(VERY_LATE_MS) && choosesNewPage(url)) return false;
    const { idle = {}, inRow = {}, madeAlike = {} } = crawl.now.views ?? {};
    const viewed = inRow[pathOf(url)] ?? 0;
    if (isLate(VERY_LATE_MS) && (madeAlike[pathOf(url)] ?? 0) >= ENOUGH_ALIKE) return true;
    if (isLate()) return viewed >= ENOUGH_ALIKE;
    const isCombined = pairsOf(url).length > 1 && viewed >= MOST_IDLE_VIEWS;
    return isCombined || parametersOf(url).every((parameter) => (idle[parameter] ?? 0) >= MOST_IDLE_VIEWS);
  }

  /** Whether the page is skipped: the capture has run very long, and has a page of the same kind. */
  const wasSampled = (url: string) => isLate(VERY_LATE_MS) && (crawl.now.templates[kindOfPage(url)] ?? 0) > 0;

  function noteView(meta: LinkedScreen['meta'], { url }: CrawlItem, leadsOn: boolean) {
    const views = (crawl.now.views ??= { looks: {}, idle: {} });
    const look = lookOf(meta, url);
    const looks = (views.looks[pathOf(url)] ??= []);
    const [alike, inRow] = [(views.alike ??= {}), (views.inRow ??= {})];
    const isKnown = looks.includes(look);
    if (!isKnown) looks.push(look);
    else
      for (const parameter of parametersOf(url)) {
        alike[parameter] = (alike[parameter] ?? 0) + 1;
        if (!leadsOn) views.idle[parameter] = (views.idle[parameter] ?? 0) + 1;
      }
    inRow[pathOf(url)] = isKnown && (isLate() || !leadsOn) ? (inRow[pathOf(url)] ?? 0) + 1 : 0;
    const [structures, madeAlike] = [((views.makes ??= {})[pathOf(url)] ??= []), (views.madeAlike ??= {})];
    const structure = structureOf(url, meta);
    madeAlike[pathOf(url)] = structures.includes(structure) ? (madeAlike[pathOf(url)] ?? 0) + 1 : 0;
    if (!structures.includes(structure)) structures.push(structure);
    const said = (views.said ??= {});
    const chosen = (views.chosen ??= {});
    for (const [name, value] of pairsOf(url)) {
      const parameter = `${kindOf(url)} ?${name}`;
      said[`${parameter}=${value}`] = true;
      (chosen[parameter] ??= {})[value] ??= structure;
    }
  }

  function queueRoute(url: string, item: CrawlItem, parent: string, via: Via): boolean {
    const { visited, allowedOrigins, queue, settings } = crawl.now;
    const { normalized } = normalizeUrl(url);
    if (!normalized || visited[normalized]) return false;
    if (!sameOrigin(url, allowedOrigins) || isUnsafeNavigation(url)) return false;
    if (FILE.test(parseUrl(url)?.pathname ?? '') || GUARDED.test(url)) return false;
    if (crawl.now.unread?.includes(recordOf(url))) return false;
    if (queue.some((one) => normalizeUrl(one.url).normalized === normalized)) return false;
    if (settings.maxDepth > 0 && item.depth >= settings.maxDepth) {
      report.warn('depth_limit_reached');
      return false;
    }
    if (templateLimitReached(kindOfPage(url))) return false;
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
    isView,
    structureOf,
    pathOf,
    templateLimitReached,
    queueRoute,
    /** Takes the next page out of the queue. One page of each kind comes before a second page of the same kind. */
    takeNext: (): CrawlItem =>
      crawl.now.queue.splice(
        placeOf((difference) => difference < 0),
        1,
      )[0]!,
    /** Whether the page is skipped because it would show nothing new. */
    wasSeenEnough({ url }: CrawlItem): boolean {
      const { views, files = {} } = crawl.now;
      if ((files[folderOf(url)] ?? 0) >= ENOUGH_FILES) return true;
      if (isNewInMenu(url)) return false;
      const isKnown = isView(url) && pathOf(url) in (views?.looks ?? {});
      if (isKnown && wasViewedEnough(url)) report.warn('page_view_limit');
      else if (isLate() && (isRepetition(url, 1) || wasSampled(url))) report.warn('template_sample_limit');
      else return false;
      return true;
    },
    enqueueFrom({ key, meta, frameLinks }: LinkedScreen, item: CrawlItem): number {
      const unread = meta.interactive.flatMap((link) => (link.unread && recordOf(link.href)) || []);
      if (unread.length) crawl.now.unread = [...new Set([...(crawl.now.unread ?? []), ...unread])];
      const links = meta.interactive.filter(
        ({ kind, high_stakes, label }) => kind === 'link' && (!high_stakes || opensForm(label)),
      );
      const entries = meta.nav.filter((entry) => !actsOnRecord(entry) && !isSignOutLabel(entry.label));
      const harmless = [...entries, ...links].filter(({ label }) => !isDismissal(label));
      const found = new Set(harmless.map(({ href }) => href).filter(Boolean));
      for (const link of frameLinks) found.add(link);
      for (const link of [...found].filter((url) => onlyRedraws(url, item.url))) {
        found.delete(link);
        report.warn(`source_drawing_unchanged:${pathOf(item.url)}`);
      }
      const { visited, queue } = crawl.now;
      const known = new Set([...Object.keys(visited), ...queue.map(({ url }) => url)].map(pathOf));
      const added = [...found].filter((url) => queueRoute(url, item, key, { label: '', kind: 'link' }));
      // a menu or dialog doesn't show what this kind of page looks like, and a page captured again after a pause shows
      // nothing new
      if (meta.state !== 'page' || counted.has(key)) return added.length;
      counted.add(key);
      noteLinks(meta, found, item);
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
