import { expect, test } from 'vitest';
import { openLedger, type Card } from './ledger.ts';

const card: Card = { brand: 'visa', last4: '4242', exp_month: 8, exp_year: 2031 };

test('a balance is what came in less what was used and what is held', () => {
  const ledger = openLedger();
  ledger.add({ entry_type: 'purchase', amount_cents: 1000 });
  const hold = ledger.hold(300, 'call-1')!;
  expect([ledger.balance(), ledger.hold(701)]).toEqual([700, undefined]);
  hold.settle(120);
  expect(() => hold.settle(0)).toThrow();
  expect(ledger.wallet()).toMatchObject({
    ...{ balance_cents: 880, lifetime_purchased_cents: 1000, lifetime_spent_cents: 120 },
  });
  expect(ledger.history(2).entries).toMatchObject([
    { entry_type: 'settle', amount_cents: 180, balance_after_cents: 880 },
    { entry_type: 'reserve', amount_cents: -300, balance_after_cents: 700 },
  ]);
});

test('the saved card fills the balance under its threshold, three times a day', () => {
  const ledger = openLedger();
  ledger.saveCard(card);
  ledger.setTopUp({ enabled: true, threshold_cents: 500, amount_cents: 1000 });
  expect(ledger.balance()).toBe(1000);
  expect(ledger.hold(3000)).toBeUndefined();
  for (let at = 0; at < 3; at++) ledger.hold(900)?.settle(900);
  expect(ledger.balance()).toBe(300);
  const reasons = ledger.history(50).auto_recharge_attempts.map(({ status, reason }) => reason || status);
  expect(reasons).toEqual(['daily_cap', 'charged', 'charged', 'amount_below_need', 'charged']);
});

test('a declined card ends the top-ups until one is saved again', () => {
  const ledger = openLedger([], () => true);
  ledger.saveCard(card);
  ledger.setTopUp({ enabled: true, threshold_cents: 500, amount_cents: 1000 });
  expect(ledger.wallet()).toMatchObject({
    ...{ balance_cents: 0, auto_recharge: { enabled: false, last_failure: { reason: 'card_declined' } } },
  });
  ledger.saveCard(card);
  expect(ledger.wallet().auto_recharge.last_failure).toBeNull();
});
