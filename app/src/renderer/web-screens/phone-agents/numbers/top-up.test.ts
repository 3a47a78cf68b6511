import { expect, test } from 'vitest';
import { speechOf } from '../../runtime/speech.ts';
import { readCheckoutReturn } from '../checkout-return.ts';
import { cardCheckoutUrls, packCheckoutUrls } from './checkout.ts';
import { readWallet } from './records.ts';
import { cardLabel, checkAutoTopUp, topUpFields } from './top-up.ts';

const { say } = speechOf('en');

test.each([
  ['2', '10', undefined, undefined],
  ['100', '500', undefined, undefined],
  ['20', '10', undefined, { code: 'amount_below_threshold' }],
  ['1', '10', undefined, { code: 'invalid_threshold', min: 2, max: 100 }],
  ['5', '12.345', undefined, { code: 'invalid_amount', min: 10, max: 500 }],
  ['5', '900', { amount_max_usd: '1000' }, undefined],
  ['5', '900', { amount_max_usd: '' }, { code: 'invalid_amount', min: 10, max: 500 }],
])('under $%s top up by $%s, with limits %j', (threshold, amount, limits, problem) => {
  expect(checkAutoTopUp(threshold, amount, limits)).toEqual(problem);
});

test('the fields begin with what is saved, else with a modest amount that is allowed', () => {
  const fields = (auto_recharge: object) => topUpFields(readWallet({ auto_recharge }).auto_recharge);
  expect(fields({})).toEqual({ threshold: '5', amount: '20' });
  expect(fields({ limits: { threshold_min_usd: 8, amount_min_usd: 25 } })).toEqual({
    ...{ threshold: '8', amount: '25' },
  });
  const saved = { threshold_cents: 750, threshold_usd: 7.5, amount_cents: 3000, amount_usd: 30 };
  expect(fields(saved)).toEqual({ threshold: '7.5', amount: '30' });
});

test('a card is known by its brand and last digits', () => {
  const card = { brand: 'visa', last4: '0005', exp_month: 3, exp_year: 2031 };
  expect([card, {}, undefined].map((one) => cardLabel(one, say))).toEqual([
    ...['Visa •••• 0005 03/31', 'Card •••• ----', ''],
  ]);
});

test('a payment leads back to the platform’s website, and that address is understood', () => {
  const { success_url, cancel_url } = packCheckoutUrls('https://platform.example/', { saveCard: true });
  const start = 'https://platform.example/voice-agents?panel=wallet';
  expect(success_url).toBe(
    `${start}&voice_credits=success&voice_auto_recharge=success&session_id={CHECKOUT_SESSION_ID}`,
  );
  const read = (address: string) => readCheckoutReturn(new URL(address).searchParams);
  expect(read(success_url.replace('{CHECKOUT_SESSION_ID}', 'cs_test_12345'))).toEqual({
    ...{ tab: 'wallet', setup: 'success', pack: 'success', session: 'cs_test_12345' },
  });
  expect(read(cancel_url)).toMatchObject({ setup: '', pack: 'cancelled' });
  expect(read(cardCheckoutUrls('https://platform.example').success_url)).toMatchObject({
    ...{ setup: 'success', pack: '', session: '' },
  });
  expect(read('https://platform.example/voice-agents?panel=numbers')).toMatchObject({ tab: 'numbers' });
  expect(
    read('https://platform.example/voice-agents?voice_credits=yes&session_id=cs_123456'),
  ).toBeUndefined();
});
