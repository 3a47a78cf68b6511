// The ledger of the balance for calls, in whole US cents. The balance is always the sum of its movements.
import { DAY_MS } from '../../app/src/shared/durations.ts';
import { timeAt, timeNow } from '../server/routes.ts';

const TOP_UPS_A_DAY = 3;

export interface Card {
  brand: string;
  last4: string;
  exp_month: number;
  exp_year: number;
}

/** A change of the balance. The amount is positive if money was added. */
export interface Movement {
  created_at: string;
  entry_type: 'purchase' | 'auto_recharge' | 'manual_deposit' | 'admin_grant' | 'reserve' | 'settle';
  amount_cents: number;
  card_brand?: string;
  card_last4?: string;
  reference?: string;
  /** Id of a call. A reserved amount without one is for a phone number. */
  call_id?: string;
  /** How much of a reserved amount was charged. */
  used_cents?: number;
}

interface Attempt {
  created_at: string;
  status: 'charged' | 'failed' | 'skipped';
  reason: string;
  amount_cents: number;
}

export interface Hold {
  cents: number;
  /** Charges the used part and puts the rest back on the balance. Works only once. */
  settle(usedCents: number): void;
}

export type Ledger = ReturnType<typeof openLedger>;

export function openLedger(movements: Movement[] = [], isDeclined = () => false) {
  let card: Card | undefined;
  let topUp = { enabled: false, threshold_cents: 0, amount_cents: 0 };
  let lastFailure: { at: string; reason: string } | undefined;
  const attempts: Attempt[] = [];

  const balance = () => movements.reduce((sum, { amount_cents }) => sum + amount_cents, 0);
  const add = (movement: Omit<Movement, 'created_at'>) =>
    void movements.push({ created_at: timeNow(), ...movement });

  function attempt(status: Attempt['status'], reason = '') {
    const created_at = timeNow();
    attempts.unshift({ created_at, status, reason, amount_cents: topUp.amount_cents });
    if (status === 'failed') {
      lastFailure = { at: created_at, reason };
      topUp.enabled = false;
    }
  }

  /** If automatic top-up is on and the balance is below the threshold or below `needed`, charges the saved card. */
  function fill(needed = 0) {
    const { enabled, threshold_cents, amount_cents } = topUp;
    if (!enabled || !card || (balance() >= threshold_cents && balance() >= needed)) return;
    const today = attempts.filter(
      ({ status, created_at }) => status === 'charged' && created_at > timeAt(Date.now() - DAY_MS),
    );
    if (today.length >= TOP_UPS_A_DAY) return skip('daily_cap');
    if (balance() + amount_cents < needed) return skip('amount_below_need');
    if (isDeclined()) return attempt('failed', 'card_declined');
    attempt('charged');
    const { brand: card_brand, last4: card_last4 } = card;
    add({ entry_type: 'auto_recharge', amount_cents, card_brand, card_last4 });
  }
  /** Records why the card wasn't charged. If the reason stays the same, it is recorded only once. */
  function skip(reason: string) {
    if (attempts[0]?.reason !== reason) attempt('skipped', reason);
  }

  function hold(cents: number, call_id?: string): Hold | undefined {
    fill(cents);
    if (balance() < cents) return undefined;
    add({ entry_type: 'reserve', amount_cents: -cents, call_id });
    let isSettled = false;
    return {
      cents,
      settle(usedCents) {
        if (isSettled) throw new Error('This amount was settled before');
        isSettled = true;
        const used_cents = Math.min(cents, usedCents);
        add({ entry_type: 'settle', amount_cents: cents - used_cents, used_cents, call_id });
        fill();
      },
    };
  }

  return {
    balance,
    add,
    hold,
    saveCard(saved: Card) {
      card = saved;
      lastFailure = undefined;
    },
    hasCard: () => !!card,
    setTopUp(change: Partial<typeof topUp>) {
      topUp = { ...topUp, ...change };
      fill();
    },
    wallet() {
      const sum = (kept: (one: Movement) => number) => movements.reduce((all, one) => all + kept(one), 0);
      return {
        balance_cents: balance(),
        lifetime_purchased_cents: sum(({ entry_type, amount_cents }) =>
          ['reserve', 'settle'].includes(entry_type) ? 0 : amount_cents,
        ),
        lifetime_spent_cents: sum(({ used_cents = 0 }) => used_cents),
        auto_recharge: {
          ...topUp,
          threshold_usd: topUp.threshold_cents / 100,
          amount_usd: topUp.amount_cents / 100,
          card: card ?? null,
          daily_cap: TOP_UPS_A_DAY,
          last_failure: lastFailure ?? null,
        },
      };
    },
    /** Newest first. */
    history(limit: number) {
      let after = 0;
      const entries = movements.map((one) => ({
        ...one,
        balance_after_cents: (after += one.amount_cents),
      }));
      return { entries: entries.reverse().slice(0, limit), auto_recharge_attempts: attempts.slice(0, 20) };
    },
  };
}
