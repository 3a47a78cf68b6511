import { expect, test } from 'vitest';
import { newRecord, type Crawl, type CrawlItem } from './crawl-record.ts';
import { makeQueue } from './queue.ts';
import type { Report } from './report.ts';
import { DEFAULTS } from './settings.ts';
import { normalizeUrl } from './url-identity.ts';

const origin = 'https://shop.example';

/** Walks every address as the crawl does; `linksOf` answers what a page is called and where it leads. */
function walked(linksOf: (url: URL) => [string, string[]]) {
  const start = { captureId: 'c', origin, allowedOrigins: [origin], settings: DEFAULTS };
  const now = newRecord({ ...start, startUrl: `${origin}/` });
  const warnings = new Set<string>();
  const queue = makeQueue({ now } as Crawl, { warn: (text) => void warnings.add(text) } as Report);
  const seen: string[] = [];
  while (now.queue.length) {
    const item: CrawlItem = queue.takeNext();
    const { normalized, template } = normalizeUrl(item.url);
    if (now.visited[normalized] || queue.wasSeenEnough(item)) continue;
    now.visited[normalized] = true;
    now.templates[template] = (now.templates[template] ?? 0) + 1;
    seen.push(normalized.slice(origin.length));
    const [title, links] = linksOf(new URL(item.url));
    const nav = links.map((link) => ({ href: new URL(link, item.url).href }));
    const meta = { title, headings: [], tables: [], nav, interactive: [] };
    queue.enqueueFrom({ key: normalized, meta, frameLinks: [] }, item);
  }
  return { seen, warnings };
}

test('a list that offers ever more orders and filters ends, and all it leads to is seen', () => {
  const { seen, warnings } = walked(({ pathname, search }) => {
    if (pathname === '/') return ['Home', ['/users', '/groups']];
    if (pathname !== '/users') return [pathname, []];
    const order = new URLSearchParams(search).get('o') ?? '';
    const orders = ['a', 'b', 'c'].map((column) => `?o=${column}.${order}`);
    return ['Users', [...orders, '/users/7', '/users/8']];
  });
  expect(seen).toEqual(expect.arrayContaining(['/groups', '/users/7', '/users/8']));
  expect(seen.length).toBeLessThan(40);
  expect([...warnings]).toEqual(['page_view_limit']);
});

test('records that carry the order of their list are opened once each, and a few times more in all', () => {
  const { seen } = walked(({ pathname, search }) => {
    if (pathname === '/') return ['Home', ['/users']];
    if (pathname !== '/users') return [pathname, []];
    const users = Array.from({ length: 12 }, (_, at) => `/users/${at}?back=${encodeURIComponent(search)}`);
    return ['Users', [...'abcdef'].map((column) => `?o=${column}`).concat(users)];
  });
  expect(new Set(seen.map((address) => address.replace(/\?.*/, ''))).size).toBe(14);
  expect(seen.length).toBeLessThan(14 + 6 + 10);
});

test('a long list is followed to its last page, also when it offers many orders first', () => {
  const { seen } = walked(({ pathname, searchParams }) => {
    if (pathname === '/') return ['Home', ['/users']];
    if (pathname !== '/users') return ['User', []];
    const page = Number(searchParams.get('page') ?? 1);
    const orders = Array.from('abcdefghijkl', (column) => `?o=${searchParams.get('o') ?? ''}${column}`);
    return ['Users', [...orders, `?page=${Math.min(30, page + 1)}`, `/user/${page}`]];
  });
  expect(seen).toContain('/user/30');
  expect(seen.length).toBeLessThan(90);
});

test('screens and records told apart by their query alone are all seen', () => {
  const modules = Array.from('abcdefghijklmnop', (name) => `/index.php?module=${name}`);
  const { seen, warnings } = walked(({ searchParams }) => {
    const module = searchParams.get('module');
    const records = Array.from({ length: 50 }, (_, at) => `/index.php?module=a&view=one&id=${at}`);
    if (searchParams.has('id')) return ['Record', records];
    if (searchParams.has('nr')) return [`Invoice ${searchParams.get('nr')}`, []];
    const invoices = Array.from({ length: 20 }, (_, at) => `/invoice.php?nr=${4000 + at}`);
    return [module ?? 'Home', module === 'a' ? records : module === 'b' ? invoices : modules];
  });
  expect(seen).toHaveLength(1 + 16 + 50 + 20);
  expect([...warnings]).toEqual([]);
});

test('each kind of page comes before a second one of its kind, and before any view of it', () => {
  const { seen } = walked(({ pathname }) => {
    if (pathname === '/')
      return ['Home', ['/orders?f=open', '/orders?o=date', '/orders/1', '/orders/2', '/orders']];
    return pathname === '/orders' ? ['Orders', ['/orders/new', '/prices']] : [pathname, []];
  });
  expect(seen).toEqual([
    ...['/', '/orders/1', '/orders', '/orders/new', '/prices', '/orders/2'],
    ...['/orders?f=open', '/orders?o=date'],
  ]);
});

test('a list is opened itself, however many of its views were idle', () => {
  const views = Array.from({ length: 20 }, (_, at) => `/orders?f=${at}&o=x`);
  const { seen } = walked(({ pathname, search }) => {
    if (pathname === '/') return ['Home', views];
    return ['Orders', search.startsWith('?f=7') ? ['/orders', '/orders/new'] : []];
  });
  expect(seen).toEqual(expect.arrayContaining(['/orders', '/orders/new']));
});
