// What happens when a paused send goes on: it leaves at its time, or at once if that has passed.
import { instantOf } from '../../../shared/platform-time.ts';
import type { Campaign } from './campaign-records.ts';

const MINUTE = 60_000;

/** Times are planned in whole minutes: the present one hasn't passed. */
export function hasMissedItsTime(
  { send_strategy, send_window_start_at }: Pick<Campaign, 'send_strategy' | 'send_window_start_at'>,
  now = Date.now(),
): boolean {
  const start = instantOf(send_window_start_at)?.getTime();
  return send_strategy !== 'immediate' && start !== undefined && start + MINUTE <= now;
}

/** How many still get it, and when it goes on; no time for at once. */
export function whatIsLeft(
  {
    total,
    delivered,
    failed,
    next_send_at,
  }: Pick<Campaign, 'total' | 'delivered' | 'failed' | 'next_send_at'>,
  now = Date.now(),
): { people: number; at?: string } {
  const next = instantOf(next_send_at)?.getTime() ?? 0;
  return { people: Math.max(0, total - delivered - failed), ...(next > now && { at: next_send_at }) };
}
