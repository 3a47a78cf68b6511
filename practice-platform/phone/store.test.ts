import { expect, test } from 'vitest';
import { openPhone } from './store.ts';

const TOM = 'owner-tom';
const order = { country: 'US', type: 'local', phone_number: '+12125550100', request_id: 'one' };

test('a number is bought once however often it is asked for, and pauses when its next month is unpaid', () => {
  const phone = openPhone();
  expect(() => phone.buy(TOM, order)).toThrow('no_balance');
  phone.ledgerOf(TOM).add({ entry_type: 'purchase', amount_cents: 450 });
  const number = phone.buy(TOM, order);
  expect(phone.buy(TOM, order)).toBe(number);
  expect(() => phone.buy('owner-other', { ...order, request_id: 'two' })).toThrow('number_taken');

  phone.passMonth();
  expect([number.status, phone.balanceOf(TOM)]).toEqual(['active', 50]);
  phone.passMonth();
  expect([number.status, phone.renew(TOM, number.id), phone.balanceOf(TOM)]).toEqual([
    'paused',
    'paused',
    50,
  ]);
  phone.ledgerOf(TOM).add({ entry_type: 'purchase', amount_cents: 200 });
  expect([phone.renew(TOM, number.id), phone.release(TOM, number.id)]).toEqual(['active', 'released']);
  expect(() => phone.buy(TOM, { ...order, country: 'JP', request_id: 'three' })).toThrow(
    'country_not_offered',
  );
});
