import { expect, test } from 'vitest';
import { newRecord, type Crawl, type CrawlItem } from './crawl-record.ts';
import { makeQueue } from './queue.ts';
import type { Report } from './report.ts';
import { DEFAULTS } from './settings.ts';
import { kindOfPage, normalizeUrl } from './url-identity.ts';

const origin = 'https://shop.example';

/** Visits all addresses in the crawl's order. `linksOf` returns a page's title, its links and its table's heading. */
function walked(
  linksOf: (url: URL) => [string, string[], string?],
  labels: Record<string, string> = {},
  msEach = 0,
  pauses = 0,
) {
  const labelOf = (link: string) => Object.keys(labels).find((label) => labels[label] === link) ?? '';
  const start = { captureId: 'c', origin, allowedOrigins: [origin], settings: DEFAULTS };
  const now = newRecord({ ...start, startUrl: `${origin}/` });
  const warnings = new Set<string>();
  const queue = makeQueue({ now } as Crawl, { warn: (text) => void warnings.add(text) } as Report);
  const seen: string[] = [];
  while (now.queue.length) {
    const item: CrawlItem = queue.takeNext();
    const [{ normalized }, template] = [normalizeUrl(item.url), kindOfPage(item.url)];
    if (now.visited[normalized] || queue.wasSeenEnough(item)) continue;
    now.visited[normalized] = true;
    now.templates[template] = (now.templates[template] ?? 0) + 1;
    seen.push(normalized.slice(origin.length));
    now.walkedMs = (now.walkedMs ?? 0) + msEach;
    const [title, links, header = ''] = linksOf(new URL(item.url));
    const nav = links.map((link) => ({ label: labelOf(link), href: new URL(link, item.url).href }));
    const meta = {
      state: 'page',
      title,
      headings: [],
      tables: [{ columns: [{ header }] }],
      nav,
      interactive: [],
    };
    for (let walk = 0; walk <= pauses; walk++)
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

test('records that carry the order of their list are opened once each, with only a few repetitions in total', () => {
  const { seen } = walked(({ pathname, search }) => {
    if (pathname === '/') return ['Home', ['/users']];
    if (pathname !== '/users') return [pathname, []];
    const users = Array.from({ length: 12 }, (_, at) => `/users/${at}?back=${encodeURIComponent(search)}`);
    return ['Users', [...'abcdef'].map((column) => `?o=${column}`).concat(users)];
  });
  expect(new Set(seen.map((address) => address.replace(/\?.*/, ''))).size).toBe(14);
  expect(seen.length).toBeLessThan(14 + 6 + 10);
});

test('pages that are captured again after a pause don’t displace others', () => {
  const pages = ({ pathname }: URL): [string, string[]] =>
    pathname === '/' ? ['Home', ['/users']] : ['Users', [...'abcdefgh'].map((column) => `?o=${column}`)];
  expect(walked(pages, {}, 0, 9).seen).toEqual(walked(pages).seen);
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

test('pages that one address shows under several names are all seen, however many views of it were idle', () => {
  const admin = (page: string) => `/desk?id=start&do=admin&page=${page}`;
  const pages = Array.from('abcdefghijklmnop', admin);
  const revisions = Array.from({ length: 30 }, (_, at) => `/desk?id=start&do=history&from=r${at}`);
  const { seen } = walked(({ searchParams }) => {
    const [what, page] = ['do', 'page'].map((name) => searchParams.get(name));
    if (what === 'admin') return [page ? `Settings ${page}` : 'Settings', pages];
    return [what ?? 'Start', ['/desk?id=start&do=admin', ...revisions]];
  });
  expect(seen.filter((address) => address.includes('page='))).toHaveLength(pages.length);
  expect(seen.length).toBeLessThan(pages.length + 14);
});

test('records are of one kind also where the query is separated by semicolons', () => {
  const { seen } = walked(({ pathname, search }) => {
    const orders = Array.from({ length: 9 }, (_, at) => `/order?Tab=notes;id=${at}`);
    return [search ? 'Notes' : pathname, pathname === '/' ? [...orders, '/prices?Year=next'] : []];
  });
  expect(seen.indexOf('/prices?Year=next')).toBe(2);
  expect(seen).toHaveLength(11);
});

test('what was seen below two records comes last below the next, also where a word names them', () => {
  const parts = ['orders', 'news', 'files', 'plan', 'rights', 'team'];
  const { seen } = walked(({ pathname }) => {
    const [, area, name, part] = pathname.split('/');
    if (!area)
      return [
        'Home',
        ['haifa', 'tel-aviv', 'eilat'].map((shop) => `/shops/${shop}`).concat('/staff/hours', '/staff/leave'),
      ];
    if (area === 'staff') {
      const says = name === 'hours' ? 'worked' : 'taken';
      return [`${says} ${part ?? ''}`, part ? [] : parts.map((one) => `/staff/${name}/${one}`)];
    }
    return [
      `${part ?? 'Shop'} – ${name?.replace('-', ' ').toUpperCase()}`,
      parts.map((one) => `/shops/${name}/${one}`),
    ];
  });
  expect(seen).toHaveLength(6 + 5 * parts.length);
  expect(seen.slice(-3).every((address) => address.startsWith('/shops/eilat/'))).toBe(true);
});

test('filters that can be combined without an end are followed a few times', () => {
  const { seen } = walked(({ pathname, searchParams }) => {
    if (pathname === '/') return ['Home', ['/orders']];
    const links = Array.from('abcdef', (name) => {
      const query = new URLSearchParams(searchParams);
      query.set(name, `${searchParams.get(name) ?? ''}x`);
      return `/orders?${query}`;
    });
    return ['Orders', links];
  });
  expect(seen.length).toBeLessThan(60);
});

test('a link to an empty form is followed; one that signs out or decides on a record isn’t', () => {
  const links = {
    Create: '/orders/new',
    'Update profile': '/desk?id=7&do=profile',
    'Update order': '/orders/7?state=3',
    Purchases: '/bought',
    Approve: '/orders/7?state=2',
    'Log out': '/bye',
  };
  const { seen } = walked(({ pathname }) => [pathname, pathname === '/' ? Object.values(links) : []], links);
  expect(seen.toSorted()).toEqual(['/', '/bought', '/desk?do=profile&id=7', '/orders/new']);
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

test('the tabs of one page don’t wait for all filters of another', () => {
  const filters = Array.from('abcdefghijklmnopqrstuvwxyz', (name) => `/orders?f=${name}`);
  const tabs = Array.from('abcde', (tab) => `/settings?tab=${tab}`);
  const { seen } = walked(({ pathname, search }) => {
    if (pathname === '/') return ['Home', ['/orders', '/settings']];
    return [pathname, pathname === '/orders' ? filters : tabs, search];
  });
  expect(seen).toHaveLength(3 + 26 + 5);
  expect(seen.findLastIndex((address) => address.includes('tab='))).toBeLessThan(3 + 2 * 5 + 1);
});

test('pages in a menu come first, and are opened however long the capture has run', () => {
  const menu = ['/staff', '/desk?do=rights&id=1', '/desk?do=backups&id=1', '/prices?for=shops'];
  const orders = Array.from({ length: 90 }, (_, at) => `/orders/${at}`);
  const { seen } = walked(
    ({ pathname }) => [pathname, [...orders, ...menu, ...(pathname === '/orders/2' ? ['/late?is=it'] : [])]],
    {},
    60_000,
  );
  expect(seen.slice(0, 8)).toEqual(expect.arrayContaining(menu.slice(0, 1)));
  expect(seen.indexOf('/prices?for=shops')).toBeLessThan(8);
  expect(seen.length).toBeLessThan(25);
});

test('files that an editor lists beside each of them are no menu: once it is late, a few are enough', () => {
  const files = Array.from(
    { length: 40 },
    (_, at) => `/editor?file=${String.fromCharCode(97 + (at % 26))}${at}`,
  );
  const { seen } = walked(
    ({ pathname, searchParams }) => {
      const links = ['/editor', '/staff', '/prices'];
      if (pathname !== '/editor') return [pathname, links];
      return [`Edit ${searchParams.get('file') ?? 'files'}`, [...links, ...files]];
    },
    {},
    5 * 60_000,
  );
  expect(seen).toEqual(expect.arrayContaining(['/editor', '/staff', '/prices']));
  expect(seen.length).toBeLessThan(4 + 6);
});

test('records whose fields get random names count as alike', () => {
  const { seen } = walked(
    ({ pathname }) => [
      pathname,
      Array.from({ length: 20 }, (_, at) => `/posts/${at}/edit`),
      `editor-${crypto.randomUUID()}`,
    ],
    {},
    4 * 60_000,
  );
  expect(seen.length).toBeLessThan(6);
});

test('a link that only dismisses a notice or draws the same list in another way isn’t followed', () => {
  const links = {
    'Dismiss the welcome': '/?welcome=0',
    'Closed orders': '/orders?state=closed',
    Media: '/media',
    'Grid view': '/media?mode=grid',
    Plan: '/media?mode=plan',
  };
  const [dismiss, closed, media, ...views] = Object.values(links);
  const { seen } = walked(
    ({ pathname }) => [pathname, pathname === '/media' ? views : [dismiss!, closed!, media!]],
    links,
  );
  expect(seen.toSorted()).toEqual(['/', '/media', '/media?mode=plan', '/orders?state=closed']);
});

test('a chooser whose address contains the page that opened it does not count as a menu', () => {
  const areas = Array.from('abcdefgh', (area) => `/${area}`);
  const { seen } = walked(({ pathname }) => {
    const [, area, part] = pathname.split('/');
    if (area === 'shops') return ['Shops', []];
    const parts = part ? [] : ['list', 'plan', 'team', 'files'].map((one) => `/${area}/${area}-${one}`);
    return [pathname, area ? [`/shops?from=${area}`, ...parts] : areas];
  });
  expect(seen).toHaveLength(1 + 8 + 8 * 4 + 8);
  expect(seen.slice(-4).every((address) => address.startsWith('/shops?from='))).toBe(true);
});

test('a list is opened itself, however many of its views were idle', () => {
  const views = Array.from({ length: 20 }, (_, at) => `/orders?f=${at}&o=x`);
  const { seen } = walked(({ pathname, search }) => {
    if (pathname === '/') return ['Home', views];
    return ['Orders', search.startsWith('?f=7') ? ['/orders', '/orders/new'] : []];
  });
  expect(seen).toEqual(expect.arrayContaining(['/orders', '/orders/new']));
});

test('a page that a parameter chooses is opened also if it’s late and all pages have one path', () => {
  const tasks = Array.from('abcde', (task) => `/?task=${task}`);
  const folders = Array.from({ length: 30 }, (_, at) => `/?task=a&folder=${at}`);
  const { seen } = walked(
    ({ searchParams }) => {
      const found = searchParams.get('folder') === '3' ? ['/?task=edit&folder=1'] : [];
      return ['Mail', [...tasks, ...folders, ...found], searchParams.get('task') ?? ''];
    },
    {},
    61_000,
  );
  expect(seen).toContain('/?folder=1&task=edit');
  expect(seen.length).toBeLessThan(20);
});

test.each(['/notes/%s', '/notes/%s/', '/?%s'])(
  'once it is late, records that only a code names aren’t all opened: %j',
  (address) => {
    const notes = Array.from({ length: 60 }, (_, at) =>
      address.replace('%s', `${'abcdefgh'[at % 8]}Q${'xyzuvw'[at % 6]}${at}k`),
    );
    const { seen } = walked(
      ({ pathname, search }) => {
        const [, area, code = search] = pathname.split('/');
        return code ? [code, [], 'Link'] : [area || 'Home', area ? ['/tags'] : [...notes, '/notes'], area];
      },
      {},
      60_000,
    );
    expect(seen).toEqual(expect.arrayContaining(['/notes', '/tags']));
    expect(seen.length).toBeLessThan(20);
  },
);
