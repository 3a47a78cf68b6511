import { expect, test } from 'vitest';
import { speechOf } from '../../runtime/speech.ts';
import { splitRecipientList } from '../settings/recipient-list.ts';
import { formatExplorerValue, NO_FILTERS } from './explorer-columns.ts';
import { platformCsv } from '../../../shared/platform-csv.ts';
import { explorerFileName } from './explorer-file.ts';
import { isValidPeriod, latestDays } from './report-period.ts';

test.each([
  ['conversion_rate', 0.125, '12.5%'],
  ['conversion_rate', 0, '0%'],
  ['amount', '19.900', '19.9'],
  ['amount', '3.000', '3'],
  ['amount', '10', '10'],
  ['event_type', 'click', 'Click'],
  ['event_type', 'waved', 'waved'],
  ['automation', '', '—'],
  ['automation', 'no', 'Unknown'],
  ['runs', 1234, '1,234'],
  ['received_at', '2026-01-05T23:30:00', 'Jan 5, 2026, 11:30 PM'],
])('%s %s reads %s', (key, value, text) => {
  expect(formatExplorerValue(key, value, speechOf('en'))).toBe(text);
});

test('a report covers thirty days at first, and at most a year', () => {
  const now = Date.UTC(2026, 2, 1, 23, 59);
  expect(latestDays(now)).toEqual({ start: '2026-01-31', end: '2026-03-01' });
  const periods = ['2025-03-01', '2025-02-28', '2026-03-02', ''].map((start) => ({
    start,
    end: '2026-03-01',
  }));
  expect(periods.map(isValidPeriod)).toEqual([true, false, false, false]);
});

test('the saved page keeps its letters, and what looks like a formula is text', async () => {
  const file = platformCsv('url,user_agent\r\nhttps://a.example/חלות,"=HYPERLINK(""x"",1)"');
  expect(await file.text()).toBe('"url","user_agent"\r\n"https://a.example/חלות","\'=HYPERLINK(""x"",1)"');
  const period = { start: '2025-06-01', end: '2025-06-30' };
  expect(explorerFileName({ view: 'links', period, page: 2, filters: NO_FILTERS })).toBe(
    'marketing-links-2025-06-01-2025-06-30-page-3.csv',
  );
});

test('recipients typed in any way are listed once each', () => {
  expect(splitRecipientList('a@x.example, b@x.example;a@x.example\n\n c ')).toEqual([
    'a@x.example',
    'b@x.example',
    'c',
  ]);
});
