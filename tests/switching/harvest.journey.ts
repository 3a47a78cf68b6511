// What the capture of an application collects besides its screens: whole lists, its scripts, and what forms would send.
import { loadImage } from '@napi-rs/canvas';
import { expect, test } from 'vitest';
import type { KeptScreen } from '../../practice-platform/captures/area.ts';
import { showsInk } from '../../practice-platform/captures/watch.ts';
import { mailSecrets } from '../../practice-platform/old-app/mail-pages.ts';
import { keyOfTill } from '../../practice-platform/old-app/grid-pages.ts';
import { until } from '../support/until.ts';
import { startCrawl, type Crawl } from './crawl.ts';

const SLOW = { timeout: 300_000 };
const few = { maxScreens: 1, pagesPerGrid: 2, scrollStepsPerGrid: 2, gridMsPerScreen: 120_000 };

async function gridOf(crawl: Crawl, at = 0) {
  const screen = (await crawl.screens())[at]!;
  const [table] = screen.meta['tables'] as {
    deep: Record<string, unknown>;
    rows: string[][];
    columns: { header: string; values_total: number }[];
  }[];
  return { ...table!, files: screen.files, visual: screen.meta['visual_capture'] };
}

test(
  'a list is read page by page with pictures, and not a second time when its second page opens as a screen',
  SLOW,
  async () => {
    const crawl = await startCrawl('/grids/paged', { ...few, maxScreens: 2 });
    await crawl.ended();
    const { deep, columns, files } = await gridOf(crawl);
    expect(deep).toMatchObject({
      ...{ mode: 'pages', rows_captured: 40, total_reported: 480, total_pages: 0, pages_visited: 2 },
      stopped_because: 'page-budget',
    });
    expect(columns[0]).toMatchObject({ header: 'Order', values_total: 40 });
    expect(files['view_001']!.type).toBe('image/jpeg');
    expect((await gridOf(crawl, 1)).deep).toMatchObject({
      rows_captured: 20,
      stopped_because: 'rows-read-before',
    });
  },
);

test(
  'a row of numbers is used to turn a list’s pages, and a list with fewer rows than it claims is reported',
  SLOW,
  async () => {
    const crawl = await startCrawl('/grids/numbered', { ...few, maxScreens: 1, pagesPerGrid: 10 });
    const summary = await crawl.ended();
    expect((await gridOf(crawl)).deep).toMatchObject({
      rows_captured: 60,
      total_reported: 60,
      pages_visited: 6,
    });
    expect(JSON.stringify(summary)).not.toContain('grid_rows_missing');
    expect(crawl.writes()).toEqual([]); // turning a list's pages changes only a cookie, nothing on the server
  },
);

test('two lists that turn their pages together are both read from the first page', SLOW, async () => {
  const crawl = await startCrawl('/grids/pair', { ...few, pagesPerGrid: 9, visualSnapshotsPerScreen: 0 });
  await crawl.ended();
  const tables = (await crawl.screens())[0]!.meta['tables'] as { deep: object }[];
  expect(tables.map(({ deep }) => deep)).toMatchObject([{ rows_captured: 10 }, { rows_captured: 15 }]);
});

test(
  'a list is read to its end even if a longer one on the same page has used up its own time',
  SLOW,
  async () => {
    const limits = { ...few, pagesPerGrid: 20, visualSnapshotsPerScreen: 0, gridMsPerScreen: 10_000 };
    const crawl = await startCrawl('/grids/pair?orders=100', limits);
    await crawl.ended();
    const tables = (await crawl.screens())[0]!.meta['tables'] as { deep: object }[];
    expect(tables.map(({ deep }) => deep)).toMatchObject([
      { stopped_because: 'time' },
      { rows_captured: 15 },
    ]);
  },
);

test('a pause while pages are turned doesn’t change which rows are read', SLOW, async () => {
  // the list is on both screens, so it is read twice
  const crawl = await startCrawl('/grids/paged', { ...few, maxScreens: 2 });
  const turned = () => {
    const status = crawl.engine.status();
    return status.active && status.probes;
  };
  await until('a turned page', turned, 120_000);
  await crawl.engine.pause();
  await crawl.engine.resume();
  await crawl.ended();
  expect((await gridOf(crawl)).deep).toMatchObject({ rows_captured: 40, pages_visited: 2 });
  expect(crawl.writes()).toEqual([]);
});

test(
  'a page that can’t be loaded ends only its list, and keys in rows are never uploaded',
  SLOW,
  async () => {
    const crawl = await startCrawl('/grids/torn', { ...few, pagesPerGrid: 4, visualSnapshotsPerScreen: 0 });
    await crawl.ended();
    const { deep, columns } = await gridOf(crawl);
    expect(deep).toMatchObject({ rows_captured: 20, stopped_because: 'pager-click-failed' });
    expect(columns[2]).toMatchObject({ header: 'Key', values_total: 20 });
    expect(JSON.stringify(columns)).not.toContain(keyOfTill(20).slice(0, 8));
    expect(await crawl.effects()).toMatchObject({ 'Count again': 'none' });
  },
);

test(
  'the controls beside a list are clicked even if the server opens the list where it was left',
  SLOW,
  async () => {
    const crawl = await startCrawl('/grids/left', { ...few, pagesPerGrid: 3, visualSnapshotsPerScreen: 0 });
    await crawl.ended();
    expect((await gridOf(crawl)).deep).toMatchObject({ rows_captured: 30 });
    expect(await crawl.effects()).toMatchObject({ 'Count again': 'none' });
  },
);

test(
  'a list whose pages are turned by POST is reported as incomplete, and so is a picture that the platform lost',
  SLOW,
  async () => {
    const crawl = await startCrawl('/grids/posted', few);
    (await crawl.platform.area('captures')).loseGridPictures();
    await crawl.ended();
    const { deep, visual } = await gridOf(crawl);
    expect(deep).toMatchObject({
      stopped_because: 'paging-post-blocked',
      blocked_paging_requests: 1,
      rows_captured: 10,
    });
    expect(visual).toMatchObject({ incomplete_reason: 'server_did_not_confirm_images' });
    expect(await crawl.refused()).toContain('Next: POST /api/more-orders');
    expect(crawl.writes()).toEqual([]);
  },
);

test(
  'a list that draws only its visible rows is read with each row once, and without keys',
  SLOW,
  async () => {
    const crawl = await startCrawl('/grids/virtual', { ...few, visualSnapshotsPerScreen: 1 });
    await crawl.ended();
    const { deep, columns } = await gridOf(crawl);
    expect(deep).toMatchObject({ mode: 'scroll', total_reported: 5000, scroll_steps: 2 });
    expect(deep['rows_captured']).toBeGreaterThan(30);
    expect(columns[0]!.values_total).toBe(deep['rows_captured']);
    const [screen] = await crawl.screens();
    expect(JSON.stringify(screen!.meta)).not.toContain('planted-');
  },
);

test(
  'the capture contains the application’s scripts with source maps, its state without secrets, and small pictures',
  SLOW,
  async () => {
    const crawl = await startCrawl('/tools', { advisor: true });
    await crawl.ended();
    const { assets, stats } = await crawl.capture();
    const { address, otherSite } = crawl.application;
    expect(assets.map(({ kind, url, type }) => `${kind} ${url} ${type}`)).toEqual([
      `script ${address}/static/tools.js application/javascript`,
      `sourcemap ${address}/static/tools.js.map application/json`,
      `font ${address}/static/wharf.woff2 font/woff2`,
      `icon ${address}/pictures/logo.gif image/gif`,
      `icon ${otherSite}/pictures/open.gif image/gif`,
    ]);
    const [{ meta, files }] = (await crawl.screens()) as [Awaited<ReturnType<typeof crawl.screens>>[number]];
    expect(meta).toMatchObject({ libraries: { jquery: '3.8.0' }, state_globals: ['appConfig'] });
    expect(JSON.stringify(meta['jquery_handlers'])).toContain('countStock');
    expect(JSON.parse(files['state']!.data.toString())).toEqual({
      appConfig: { branch: 'Haifa', api_token: '[redacted]', limits: { boxes: 40 } },
    });
    expect(stats['audit']).toMatchObject({ missing: [{ what: 'Reports' }, { what: 'User rights' }] });
    expect(crawl.writes()).toEqual([]);
  },
);

test('a tall page is captured to its end, and no upload contains its secrets', SLOW, async () => {
  const crawl = await startCrawl('/day-book');
  await crawl.ended();
  const { screens, ...capture } = await crawl.capture();
  const [{ meta, files }] = [...screens.values()] as [KeptScreen];
  for (const part of ['html', 'text', 'dom', 'a11y', 'styles', 'state', 'viewport', 'fullpage'])
    expect(files[part]?.bytes, part).toBeGreaterThan(0);
  expect(files['text']!.data.toString()).toMatch(/Till 2 is open/);
  const picture = await loadImage(files['fullpage']!.data);
  expect(picture.height).toBe((meta['doc'] as { scrollHeight: number }).scrollHeight);
  const received = [
    JSON.stringify([meta, capture]),
    ...Object.values(files).map(({ data }) => data.toString('latin1')),
    ...capture.assets.map(({ data }) => data.toString('latin1')),
  ];
  expect(received.flatMap((text) => text.match(/planted-[\w-]+|clerk-\d+-\d+/g) ?? [])).toEqual([]);
  expect(await crawl.refused()).toContain(': POST /api/delivery-notes');
  expect(crawl.writes()).toEqual([]);
});

test(
  'passwords of mailboxes and shops are never uploaded, in any spelling, but their labels are',
  SLOW,
  async () => {
    const crawl = await startCrawl('/mail', { maxScreens: 1 });
    const captures = await crawl.platform.area('captures');
    captures.watchFor(Object.values(mailSecrets));
    await crawl.ended();
    expect(captures.told()).toEqual([]);
    const [{ meta, files }] = (await crawl.screens()) as [KeptScreen];
    const [fields] = (meta['forms'] as { fields: { label: string }[] }[]).map((form) => form.fields);
    expect(fields!.map(({ label }) => label)).toEqual([
      ...['Server', 'Sign-in word', 'Password', '', 'סיסמה', 'Private key', 'Save changes'],
    ]);
    const text = files['text']!.data.toString();
    for (const word of [
      'Smtp Pass',
      'Passengers',
      'Two and a dog',
      'Clé API',
      'Password policy',
      'Northwharf',
    ])
      expect(text).toContain(word);
    // only the secrets are covered in the picture, and the parts beside them show
    expect(await showsInk(files['fullpage']!.data, [0, 200, 0])).toBe(true);
    expect(await crawl.refused()).toContain('Save changes: POST /mail');
    expect(crawl.writes()).toEqual([]);
  },
);

test('a password that is also part of an address breaks no link of its page', SLOW, async () => {
  const crawl = await startCrawl('/guests', { probe: false });
  await crawl.ended();
  const screens = await crawl.screens();
  expect(screens.map(({ meta }) => meta['title'])).toEqual([
    'Guests – Northwharf Wholesale',
    'Rooms – Northwharf Wholesale',
  ]);
  expect(screens[0]!.files['text']!.data.toString()).toMatch(/Password:\s+\[redacted\]/);
});

test('a slow advisor delays nothing, and a stopped capture has no audit', SLOW, async () => {
  const crawl = await startCrawl('/', { advisor: true, adviseEveryScreens: 1, probe: false });
  (await crawl.platform.area('captures')).setAdvisor({ waitMs: 150_000 });
  await until('a second screen', async () => (await crawl.screens()).length > 1, 140_000);
  await crawl.engine.stop();
  const { status, stats } = await crawl.capture();
  expect([status, stats['audit'] ?? null]).toEqual(['stopped', null]);
});

test(
  'forms are filled only if the capture asks for it, once, and the values never reach the application',
  SLOW,
  async () => {
    const crawl = await startCrawl('/forms/new-customer', { fillForms: true });
    await crawl.ended();
    const [first] = await crawl.screens();
    expect(first!.meta['form_fills']).toMatchObject([
      { form: '#customer', refused: false, submitted: true, valid: true },
    ]);
    const rows = (await crawl.capture()).network.map(({ request }) => JSON.stringify(request));
    expect(rows.some((row) => row.includes('name=QVE2SW-DO-NOT-USE'))).toBe(true);
    expect(crawl.application.received().filter(({ path }) => /qve2sw/i.test(path))).toEqual([]);
    expect(crawl.writes()).toEqual([]);
    expect(JSON.stringify(first!.meta['title'])).not.toContain('strange draft');
  },
);

test(
  'the progress card is updated in the captured page, and is never part of the capture',
  SLOW,
  async () => {
    const crawl = await startCrawl('/order-desk/toggles', { hud: true });
    const { source } = crawl;
    const isShown = () =>
      source.view.run(`document.querySelector('qve2-switching-hud')?.getBoundingClientRect().width > 200`);
    await until('the readout', () => isShown().catch(() => false), 60_000);
    await crawl.ended();
    expect(await crawl.effects()).toMatchObject({
      'More about this customer': 'variant',
      'Pallet plan': 'variant',
    });
    for (const { meta, files } of await crawl.screens()) {
      const texts = ['html', 'text', 'dom', 'a11y'].map((part) => files[part]?.data.toString() ?? '');
      expect(JSON.stringify(meta) + texts.join('')).not.toMatch(/qve2-switching-hud|סורק את המערכת/);
    }
  },
);
