import { expect, test } from 'vitest';
import { loadSpeech, speechOf } from '../../runtime/speech.ts';
import { formatPercent, formatUsd, statusReasonText } from './labels.ts';
import { outcomeBars } from './stats.ts';

const english = speechOf('en');

test('money and shares', () => {
  expect([undefined, 0, 12.5, 99.999, 250].map(formatUsd)).toEqual([
    '—',
    '$0.00',
    '$12.50',
    '$100.00',
    '$250',
  ]);
  expect([0, 0.456].map(formatPercent)).toEqual(['0%', '46%']);
});

test('a status has the platform’s own reason, else ours, and none for what the owner did', () => {
  const reason = (code: string, he = '') => statusReasonText(code, he ? { he, en: '' } : undefined, english);
  expect([reason('owner'), reason('no_balance'), reason('new_code'), reason('owner', 'שלום')]).toEqual([
    '',
    'Not enough call balance',
    'new_code',
    'שלום',
  ]);
});

test('where the platform speaks no German, our own reason comes before its English one', async () => {
  const german = await loadSpeech('de');
  const message = { he: 'היתרה נגמרה', en: 'The balance has run out' };
  expect(['no_balance', 'new_code'].map((code) => statusReasonText(code, message, german))).toEqual([
    'Nicht genug Telefonieguthaben',
    'The balance has run out',
  ]);
});

test('the smallest outcome still has a bar', () => {
  const bars = outcomeBars({ lead_saved: 1, busy: 1000 }, []);
  expect(bars.map(({ id, length, isSuccess }) => [id, length, isSuccess])).toEqual([
    ['busy', 100, false],
    ['lead_saved', 2, true],
  ]);
});
