// Presses the controls of a captured application: what they open is captured, and what they would change is blocked.
import { expect, test, vi } from 'vitest';
import type { KeptScreen } from '../../practice-platform/captures/area.ts';
import { until } from '../support/until.ts';
import { effectsOf, startCrawl } from './crawl.ts';

const SLOW = { timeout: 300_000 };

/** The screens, each with the labels of the controls that led to it. */
const openedFrom = (screens: KeptScreen[]) =>
  screens.map(({ meta }) => {
    const parent = screens.find(({ id }) => id === meta['parent_screen_id']);
    const label = (via: unknown) => (via as { label: string } | null | undefined)?.label ?? '';
    return `${String(meta['state'])} ${label(meta['via'])} < ${label(parent?.meta['via'])}`;
  });

test(
  '“Save”, “Delete” and “Pay” are clicked in every way; nothing reaches the application, and the owner stays signed in',
  SLOW,
  async () => {
    const crawl = await startCrawl('/order-desk/writes');
    await crawl.ended();
    expect(crawl.writes()).toEqual([]);
    // "Send to the archive" starts a web worker, which can't be captured and is reported
    expect([...crawl.source.gaps]).toContain('subtarget_not_captured');
    expect(Object.keys(await crawl.effects())).toEqual([
      'Save',
      'Save by script',
      'Delete order',
      'Pay',
      'Send to the archive',
      'Share with the driver',
      'Remove from the list',
    ]);
    expect((await crawl.refused()).sort()).toEqual([
      'Pay: POST /api/order-desk/late',
      'Remove from the list: GET /order-desk/4007/delete',
      'Save by script: POST /api/order-desk/script',
      'Save: POST /api/order-desk/form',
      'Send to the archive: POST /api/order-desk/worker',
      'Share with the driver: GET /order-desk/live',
    ]);
  },
);

test(
  'nothing reaches the application either by ways that a browser allows only just after a click',
  SLOW,
  async () => {
    const crawl = await startCrawl('/roads/pressed');
    await crawl.ended();
    expect(Object.keys(await crawl.effects())).toContain('Take it with you');
    expect(crawl.writes()).toEqual([]);
    const refused = (await crawl.refused()).join('\n');
    for (const way of ['through', 'written', 'later-0', 'script']) expect(refused).toContain(`/notes/${way}`);
  },
);

test(
  'a control that leads to another site, a new window or a file doesn’t stop the capture',
  SLOW,
  async () => {
    const crawl = await startCrawl('/order-desk/away');
    await crawl.ended();
    const help = `navigate:${crawl.application.otherSite}/other/frame`;
    expect(await crawl.effects()).toEqual({
      'Line actions': 'menu',
      'Supplier’s website': help,
      'Packing slip in a new window': 'none',
      'Price list as a file': 'none',
      'Write to the customer': 'none',
      'Copy the order number': 'none',
      'Attach a scan': 'none',
    });
    const [, menu, returns] = await crawl.screens();
    expect(menu!.meta['nested_effects']).toEqual({ 'Help|menu': help });
    expect(returns!.meta['title']).toContain('Returns'); // only the menu leads to this page
    expect(crawl.interruptions).toEqual([]);
  },
);

test('dialog tabs that lead to each other keep the screen from which they were opened', SLOW, async () => {
  const crawl = await startCrawl('/order-desk/dialogs');
  await crawl.ended();
  expect(openedFrom(await crawl.screens())).toEqual([
    'page  < ',
    'modal Address < ',
    'modal Gate < Address',
    'modal Discount < ',
  ]);
});

test(
  'a wizard’s steps are captured two levels deep, and a window that can’t be closed affects no other control',
  SLOW,
  async () => {
    const crawl = await startCrawl('/order-desk/windows');
    await crawl.ended();
    const screens = await crawl.screens();
    const [first] = screens;
    expect(effectsOf(first!)).toEqual({
      'Plan a delivery': 'modal',
      'Credit check': 'modal',
      'After the credit check': 'variant',
      'Next day': 'variant',
    });
    expect(openedFrom(screens)).toEqual([
      'page  < ',
      'modal Plan a delivery < ',
      'modal Next step < Plan a delivery',
      'modal To the driver < Next step',
      'modal Credit check < ',
      'variant After the credit check < ',
      'variant Next day < ',
    ]);
    // after it has opened a dialog, the capture reloads the page itself, and mustn't name a press as the cause of that
    const askedFor = (await crawl.capture()).network
      .filter(({ url }) => String(url).endsWith('/order-desk/windows'))
      .map(({ request }) => (request as { trigger?: { label: string } }).trigger?.label);
    expect(askedFor.length).toBeGreaterThan(1);
    expect(askedFor.filter(Boolean)).toEqual([]);
    expect(crawl.writes()).toEqual([]);
  },
);

test(
  'a page that opens in a frame is captured too, and so is a form to which a link in the frame leads',
  SLOW,
  async () => {
    const crawl = await startCrawl('/order-desk/beside');
    await crawl.ended();
    expect(await crawl.effects()).toEqual({
      'Show the returns': `frame:${crawl.application.address}/order-desk/returns`,
    });
    const screens = await crawl.screens();
    expect(openedFrom(screens)).toContain('page Show the returns < ');
    expect(screens.map(({ meta }) => meta['title']).join()).toContain('hours');
  },
);

test(
  'a letter that the owner hasn’t read stays unread, also if a button in another letter leads to it',
  SLOW,
  async () => {
    const crawl = await startCrawl('/letters');
    await crawl.ended();
    const [, second] = await crawl.screens();
    expect(effectsOf(second!)).toMatchObject({ Details: 'variant' });
    const opened = (await crawl.screens()).map(({ meta }) => String(meta['url']).replace(/.*\/letters/, ''));
    expect([...new Set(opened)]).toEqual(['', '/2', '/3']);
    expect(crawl.writes()).toEqual([]);
  },
);

test('a page that never loads doesn’t delay a pause', SLOW, async () => {
  const crawl = await startCrawl('/trouble/silent');
  const isAwaited = () => crawl.application.received().some(({ path }) => path === '/bad/silent');
  await until('the page to be asked for', isAwaited, 120_000);
  const paused = vi.fn();
  void crawl.engine.pause().then(paused);
  await until('the pause', () => paused.mock.calls.length, 20_000);
  expect(crawl.engine.status()).toMatchObject({ status: 'paused', last_error: '', errors: 0 });
});

test(
  'a pause or a lost debugger connection while controls are tried doesn’t change the results',
  SLOW,
  async () => {
    const crawl = await startCrawl('/order-desk/framed');
    const probes = () => {
      const status = crawl.engine.status();
      return status.active ? status.probes : 0;
    };
    await until('the first control', probes, 120_000);
    await crawl.engine.pause();
    await crawl.engine.resume();
    await until('a further control', () => probes() > 2, 120_000);
    await crawl.cutInspector();
    await until('the pause', () => crawl.interruptions.includes('debugger_detached'));
    await crawl.engine.pause();
    await crawl.engine.resume();
    await crawl.ended();
    const [first] = await crawl.screens();
    expect(first!.meta['probe_effects_frame']).toEqual({
      0: 'variant',
      1: 'none',
      2: `frame:${crawl.application.address}/order-desk/inner-stock`,
    });
    expect(crawl.writes()).toEqual([]);
  },
);

test(
  'without the debugger only controls that can’t write are clicked, and requests are still recorded',
  SLOW,
  async () => {
    const crawl = await startCrawl('/grids/more', { useDebugger: false });
    const summary = await crawl.ended();
    expect(crawl.writes()).toEqual([]);
    expect(await crawl.effects()).toEqual({ 'Load more': 'variant', 'Delete this list': 'skipped:no-seal' });
    expect(summary['clicks_blocked']).toBe(2); // "Delete this list", and "Load more": it was tried once, but not used to read the whole list
    const urls = (await crawl.capture()).network.map(({ url }) => String(url));
    expect(urls.join()).toContain('/api/more-orders?from=11');
  },
);
