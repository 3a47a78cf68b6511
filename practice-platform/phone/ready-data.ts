// What the first practice owner has at the start: a phone number in every `status`, and two months of calls.
import { timeIn } from '../server/routes.ts';
import type { Movement } from './ledger.ts';
import { callCost } from './prices.ts';

export interface OwnedNumber {
  id: string;
  phone_number: string;
  country: string;
  type: string;
  monthly_cents: number;
  status: 'buying' | 'active' | 'paused' | 'releasing' | 'released' | 'failed';
  renews_at?: string;
  release_at?: string;
  released_at?: string;
  reason?: string;
}

const DAY = 24;

export function readyNumbers(): OwnedNumber[] {
  const number = (
    phone_number: string,
    country: string,
    monthly_cents: number,
    rest: Pick<OwnedNumber, 'status'> & Partial<OwnedNumber>,
  ): OwnedNumber => ({
    ...{ id: `number${phone_number.slice(-4)}`, phone_number, country, type: 'local', monthly_cents },
    ...rest,
  });
  return [
    number('+12125550164', 'US', 200, { status: 'buying' }),
    number('+12125550142', 'US', 200, { status: 'active', renews_at: timeIn(17 * DAY) }),
    number('+442079460123', 'GB', 250, { status: 'active', renews_at: timeIn(5 * DAY) }),
    number('+97225550133', 'IL', 450, { status: 'active', renews_at: timeIn(24 * DAY) }),
    number('+12125550171', 'US', 200, { status: 'paused', release_at: timeIn(9 * DAY) }),
    number('+442079460188', 'GB', 250, { status: 'releasing' }),
    number('+12125550119', 'US', 200, { status: 'released', released_at: timeIn(-20 * DAY) }),
    number('+97225550157', 'IL', 450, { status: 'failed', reason: 'purchase_failed' }),
  ];
}

/** Oldest first. */
export function readyMovements(): Movement[] {
  const added = (daysAgo: number, movement: Omit<Movement, 'created_at'>): Movement => ({
    created_at: timeIn(-daysAgo * DAY),
    ...movement,
  });
  const held = (hoursAgo: number, cents: number, used: number, call_id?: string): Movement[] => [
    { created_at: timeIn(-hoursAgo), entry_type: 'reserve', amount_cents: -cents, call_id },
    {
      created_at: timeIn(-hoursAgo + 0.05),
      entry_type: 'settle',
      amount_cents: cents - used,
      used_cents: used,
      call_id,
    },
  ];
  const calls = Array.from({ length: 24 }, (_, at) => {
    const to = at % 3 ? '+12125550103' : '+442079460107';
    const isAnswered = at % 5 !== 0;
    return held(
      (60 - at * 2.4) * DAY,
      callCost(to, 600),
      isAnswered ? callCost(to, 40 + at * 17) : 1,
      `call-${at}`,
    );
  }).flat();
  return [
    added(61, { entry_type: 'admin_grant', amount_cents: 500 }),
    added(61, { entry_type: 'purchase', amount_cents: 2000 }),
    ...calls,
    ...held(30 * DAY, 200, 200),
    ...held(25 * DAY, 250, 250),
    added(20, { entry_type: 'manual_deposit', amount_cents: 2500, reference: 'Invoice 2291' }),
    ...held(6 * DAY, 450, 450),
    added(3, { entry_type: 'purchase', amount_cents: 1000 }),
  ].sort((one, other) => one.created_at.localeCompare(other.created_at));
}
