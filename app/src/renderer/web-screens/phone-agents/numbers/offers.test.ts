import { expect, test } from 'vitest';
import { speechOf } from '../../runtime/speech.ts';
import { groupOffersByCountry, offerPriceLines } from './offers.ts';
import { numberActionErrorText, numberStatusView } from './owned-numbers.ts';
import { readNumber, readOffer, readQuote } from './records.ts';

const speech = speechOf('en');
const { say } = speech;

test('a country says what it sells, else the weightiest reason why it sells nothing', () => {
  const offers = [
    { country: 'FR', type: 'local', reason: 'country_not_offered' },
    { country: 'US', type: 'mobile', reason: 'type_not_sold_in_country' },
    { country: 'FR', type: 'mobile', reason: 'regulatory_check_failed' },
    { country: '', type: 'local', purchasable: true },
    { country: 'US', type: 'local', purchasable: true },
    { country: 'US', type: 'toll_free', reason: 'price_unavailable' },
    { country: 'JP', type: 'local' },
  ].map(readOffer);
  expect(groupOffersByCountry(offers)).toMatchObject([
    { country: 'FR', purchasable: [], unavailable: [], reason: 'regulatory_check_failed' },
    { country: 'US', purchasable: [{ type: 'local' }], unavailable: [{ type: 'toll_free' }], reason: '' },
    { country: 'JP', reason: 'country_not_offered' },
  ]);
});

test('price lines name each price that is known, and how time is counted only with a rate', () => {
  const lines = (offer: object, outgoing_calls = {}, rest = {}) => {
    const { numbers, outgoing_calls: outgoing } = readQuote({ numbers: [offer], outgoing_calls });
    return offerPriceLines({ offer: numbers[0], outgoing, ...rest }, speech);
  };
  expect(lines({ type: 'toll_free', monthly_cents: 350 })).toEqual([
    'A toll-free number: $3.50 a month, from your call balance.',
  ]);
  const incoming_calls = { rate_cents_per_minute: 0, route_source: 'reference' };
  expect(
    lines(
      { type: 'local', incoming_calls },
      { lowest: { rate_cents_per_minute: 2 } },
      { incrementSeconds: 30 },
    ),
  ).toEqual([
    'Calls to it: up to 0¢ a minute, charged only for the minutes each call lasted.',
    'Calls from it: up to 2¢ a minute, by the actual minutes.',
    'Charged per started 30 seconds.',
    'The phone provider’s exact rate could not be read right now, so an upper rate is shown.',
  ]);
  const range = {
    lowest: { rate_cents_per_minute: 2, per_call_cents: 1 },
    highest: { rate_cents_per_minute: 140 },
  };
  expect(lines({}, range)).toEqual([
    'Calls from it: 2¢ to $1.40 a minute, by the country called and the actual minutes.',
    'Plus 1¢ per outgoing call, for voicemail detection.',
    'Every started minute counts as a minute.',
  ]);
});

test('an unpaid number can be paid and released, whether or not its end is known', () => {
  const view = (number: object) => numberStatusView(readNumber(number), speech);
  expect(view({ status: 'paused' })).toEqual({
    ...{ label: 'Paused, unpaid', detail: 'Calls to it are not answered until it is paid.' },
    ...{ canPay: true, canRelease: true },
  });
  expect(view({ status: 'active', renews_at: '2026-03-01T10:00:00' }).detail).toBe('Renews on Mar 1, 2026');
  expect(view({ status: 'porting' })).toEqual({ label: 'porting', detail: '' });
});

test('a refused act names the amounts, else the reason', () => {
  const text = (status: number, detail: unknown) => numberActionErrorText({ status, detail }, say);
  expect(text(402, { code: 'no_balance', required_cents: 200, balance_cents: 150 })).toBe(
    'Your balance, $1.50, does not cover the first month, $2.00. Add balance and try again.',
  );
  expect(text(402, { code: 'no_balance' })).toBe('Not enough balance. Add balance and try again.');
  expect(text(409, { code: 'country_not_offered' })).toBe('Not offered in this country right now.');
  expect(text(500, 'whatever')).toContain('Refresh the list');
});
