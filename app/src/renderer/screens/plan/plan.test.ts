import { expect, test } from 'vitest';
import { withUntil } from './cancel-renewal.ts';
import { describe } from './history.ts';

const entry = {
  ...{ date: '', amount: 79, currency: 'usd', status: 'Paid', description: '' },
  ...{ offer_source: '', renewal_amount: 79 },
};

test.each([
  [{ description: 'Business Plan - Monthly' }, 'Business plan, monthly'],
  [{ description: 'Pro Plan - Annual' }, 'Pro plan, yearly'],
  [{ description: 'Pro Plan - Weekly' }, 'Pro Plan - Weekly'],
  [{ offer_source: 'post_value_offer' }, 'After the offer: $79 per month. You can cancel any time.'],
])('the charge %j reads "%s"', (change, words) => {
  expect(describe({ ...entry, ...change }, 'en')).toBe(words);
});

test('the end of a canceled plan is told also where a language has no blank or no place for it', () => {
  expect(withUntil('Done.', 'Until {date}.', 'May 5')).toBe('Done. Until May 5.');
  expect(withUntil('完了。', 'まで', '5月5日')).toBe('完了。まで 5月5日.');
});
