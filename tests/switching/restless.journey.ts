// Pages that never stop moving are captured all the same, and the capture changes no data of their application.
import { expect, test } from 'vitest';
import { mailSecrets } from '../../practice-platform/old-app/mail-pages.ts';
import { until } from '../support/until.ts';
import { startCrawl } from './crawl.ts';

const SLOW = { timeout: 300_000 };

test(
  'decorations that move don’t delay the capture, a blocked click ends, and controls are scrolled into reach',
  SLOW,
  async () => {
    // with this limit, the test would take too long and fail if the capture waited for the pages to stop changing
    const crawl = await startCrawl('/restless/desk', { settleTimeoutMs: 120_000 });
    const summary = await crawl.ended(200_000);
    expect(await crawl.effects()).toMatchObject({
      'Collapse menu': 'none',
      'Quick edit': 'modal',
      'The old way': 'skipped:outside-window',
    });
    expect(await crawl.refused()).toEqual([
      'Empty the yard: POST /restless/book', // takes all other controls away
      'Book the lorry: POST /restless/book',
    ]);
    expect(crawl.application.received().map(({ path }) => path)).toContain('/restless/news');
    expect(crawl.writes()).toEqual([]);
    expect(Object.keys(summary['warnings'] as object)).not.toContain('source_still_loading');
  },
);

test(
  'a page that never settles is captured as it is, without its secrets, and marked as still moving',
  SLOW,
  async () => {
    const crawl = await startCrawl('/restless/ticker', { settleTimeoutMs: 4000, probe: false });
    const captures = await crawl.platform.area('captures');
    captures.watchFor([mailSecrets.written]);
    const { warnings } = await crawl.ended();
    expect(captures.told()).toEqual([]);
    const [first, second] = (await crawl.screens()).map(({ meta }) => meta);
    expect([first!['title'], second!['title']].join()).toMatch(/Sold today.*Lively desk/);
    const issuesOf = (meta: typeof first) => (meta!['evidence_quality'] as { issues: object[] }).issues;
    expect(issuesOf(first)).toContainEqual({ kind: 'page_still_moving' });
    expect(issuesOf(second)).toEqual([]);
    expect(warnings).toHaveProperty('source_still_loading');
  },
);

test(
  'a link that filters all lists is opened again, so that all lists are captured whole, even if the owner pauses then',
  SLOW,
  async () => {
    const crawl = await startCrawl('/filtered/yard', { probe: false });
    const opened = () => crawl.application.received().map(({ path }) => path);
    const timesOpened = (page: string) => opened().filter((path) => path === page).length;
    await until('the end of the filter', () => timesOpened('/filtered/only-mine') === 2);
    await crawl.engine.pause();
    await crawl.engine.resume();
    const { warnings } = await crawl.ended();
    expect(opened().indexOf('/filtered/only-mine')).toBeLessThan(opened().indexOf('/filtered/ramp'));
    const texts = (await crawl.screens()).map(({ meta }) => meta['text']);
    expect(texts).toEqual([
      expect.stringContaining('Booking 60 for the yard'),
      expect.stringContaining('Booking 60 for the ramp'),
    ]);
    expect(timesOpened('/filtered/top')).toBe(1); // its page has grown while it was scrolled, but isn't filtered
    expect(Object.keys(warnings as object).join()).not.toContain('source_lists_filtered');
  },
);
