// What happens when a paused send goes on: it leaves at its time, or at once if that has passed. Then the owner is asked.
import { instantOf } from '../../../shared/platform-time.ts';
import type { Campaign } from './campaign-records.ts';
import type { sendsApi } from './sends-api.ts';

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

/** Of a planned send: without the owner's word none leaves at another time than the one it was planned for. */
export async function wayToResume(
  send: Campaign,
  isWantedNow: (people: number) => Promise<boolean>,
): Promise<'as planned' | 'plan anew'> {
  return hasMissedItsTime(send) && !(await isWantedNow(send.total)) ? 'plan anew' : 'as planned';
}

/**
 * Of a campaign that had begun: what was to leave on Friday leaves today, so nothing goes before the owner has seen to how
 * many. One that isn't paused any more is left alone: an earlier try whose answer was lost may have worked.
 */
export async function resumeCampaign(
  api: Pick<ReturnType<typeof sendsApi>, 'campaign' | 'resume'>,
  id: string,
  isWanted: (left: ReturnType<typeof whatIsLeft>) => Promise<boolean>,
) {
  const { campaign } = await api.campaign(id);
  if (campaign.status === 'paused' && (await isWanted(whatIsLeft(campaign)))) await api.resume(id);
}
