import { expect, test } from 'vitest';
import { newRecord, type Crawl } from './crawl-record.ts';
import { makeFailedPages } from './failed-pages.ts';
import type { Report } from './report.ts';
import { DEFAULTS } from './settings.ts';
import type { Settling } from './settling.ts';

const origin = 'https://shop.example';
const item = (path: string) => ({ url: origin + path, depth: 1, parent: '', via: null });

function judging() {
  const now = newRecord({
    ...{ captureId: 'c', origin, allowedOrigins: [origin], settings: DEFAULTS, startUrl: origin },
  });
  const warnings: string[] = [];
  /**
   * `fail` is the error with which every page fails from now on. `stands` is the address of the page that the window
   * shows after a failed load, or "" if that is the failed page itself.
   */
  const all = { fail: '', stands: '', opened: [] as string[] };
  const settling = {
    leftFor: async () => all.stands,
    navigate: async ({ url }: { url: string }) => {
      all.opened.push(url);
      if (all.fail) throw new Error(all.fail);
    },
  } as unknown as Settling;
  const report = { warn: (text: string) => void warnings.push(text) } as Report;
  return {
    ...makeFailedPages({ now, isRunning: () => true } as unknown as Crawl, report, settling),
    all,
    now,
    warnings,
  };
}

test('a page that doesn’t load is tried once more and then skipped; when none loads, the capture pauses', async () => {
  const { judge, notePage, all, warnings } = judging();
  const dead = 'ERR_HTTP_RESPONSE_CODE_FAILURE';
  expect(await judge(item('/'), dead)).toEqual({ pause: dead }); // the capture pauses, since no page has loaded yet
  notePage(item('/'));
  notePage(item('/orders'));
  expect(await judge(item('/gone/1'), dead)).toEqual({ isPassedOver: false });
  expect(await judge(item('/gone/1'), 'source_http_404')).toEqual({ isPassedOver: true });
  expect(warnings).toEqual([`source_page_skipped:source_http_404: ${origin}/gone/1`]);
  // skipped at once, since another page of this kind has failed before
  expect(await judge(item('/gone/2'), 'source_http_404')).toEqual({ isPassedOver: true });
  all.fail = 'ERR_CONNECTION_REFUSED';
  expect(await judge(item('/orders/7'), 'source_blank')).toEqual({ pause: all.fail });
  all.fail = '';
  expect(await judge(item('/orders/7'), 'capture upload: 401')).toEqual({ pause: 'capture upload: 401' });
});

test('whether the application still works is tested with the page that a link led to, not with the link, which may filter lists', async () => {
  const { judge, notePage, all, now } = judging();
  now.redirects = { [`${origin}/only-mine`]: `${origin}/orders` };
  notePage(item('/only-mine'));
  await judge(item('/gone/1'), 'source_http_404');
  expect(all.opened).toEqual([`${origin}/orders`]);
});

test('a kind of which two pages didn’t load isn’t tried again, unless one of it loads', async () => {
  const { judge, notePage, isHopeless, now } = judging();
  notePage(item('/'));
  await judge(item('/posts/1/edit'), 'source_still_loading');
  expect(isHopeless(item('/posts/2/edit'))).toBe(false);
  await judge(item('/posts/2/edit'), 'source_still_loading');
  expect(isHopeless(item('/posts/3/edit'))).toBe(true);
  notePage(item('/posts/3/edit'));
  expect(isHopeless(item('/posts/4/edit'))).toBe(false);
  // a deleted record doesn't mean that other records are missing too
  for (const gone of [1, 2, 3]) await judge(item(`/customers/${gone}`), 'source_http_404');
  expect(isHopeless(item('/customers/4'))).toBe(false);
  now.alike = { [`${origin}/orders/{id}`]: { looks: [], times: 0 } };
  for (const slow of [1, 2]) await judge(item(`/orders/${slow}`), 'source_still_loading');
  expect(isHopeless(item('/orders/3'))).toBe(false);
});

test('a page that asks for a password of its own is captured; a session that has ended pauses', async () => {
  const { judge, notePage, all, now } = judging();
  notePage(item('/'));
  expect(await judge(item('/users/7/edit'), 'source_login')).toEqual({ isPassedOver: false });
  expect(Object.keys(now.passwordPages!)).toEqual([`${origin}/users/{id}/edit`]);
  expect(now.failures).toBeUndefined();
  all.fail = 'source_login';
  expect(await judge(item('/orders'), 'source_login')).toEqual({ pause: 'source_login' });
});

test('a download is not a page; a load that ends with the window is tried again', async () => {
  const { judge, notePage, all, now } = judging();
  notePage(item('/'));
  expect(await judge(item('/feeds/1'), 'ERR_ABORTED')).toEqual({ isPassedOver: false });
  all.stands = `${origin}/`;
  expect(await judge(item('/feeds/1'), 'ERR_ABORTED')).toEqual({ isPassedOver: true });
  expect(now.files).toEqual({ [`${origin}/feeds/`]: 1 });
  now.screenIds[`${origin}/desk?do=list`] = '1';
  await judge(item('/desk?do=export'), 'ERR_ABORTED');
  // this download doesn't make its folder one of downloads, since the folder also contains a page
  expect(Object.keys(now.files!)).toEqual([`${origin}/feeds/`]);
});
