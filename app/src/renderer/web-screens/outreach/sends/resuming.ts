// Resuming a paused send. It goes out at its planned time or, if that has passed and the owner agrees, at once.
import { MINUTE_MS } from '../../../../shared/durations.ts';
import { instantOf } from '../../../shared/platform-time.ts';
import type { Campaign } from './campaign-records.ts';
import type { sendsApi } from './sends-api.ts';

/** Times are planned in whole minutes, so a send for the current minute isn't late yet. */
export function hasMissedItsTime(
  { send_strategy, send_window_start_at }: Pick<Campaign, 'send_strategy' | 'send_window_start_at'>,
  now = Date.now(),
): boolean {
  const start = instantOf(send_window_start_at)?.getTime();
  return send_strategy !== 'immediate' && start !== undefined && start + MINUTE_MS <= now;
}

/** How many people still get the campaign, and when the campaign continues. Without `at` it continues at once. */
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

/** How to resume a planned send. If its time has passed, the owner agrees to send now, or sets a new time. */
export async function askHowToResume(
  send: Campaign,
  isWantedNow: (people: number) => Promise<boolean>,
): Promise<'as planned' | 'plan anew'> {
  return hasMissedItsTime(send) && !(await isWantedNow(send.total)) ? 'plan anew' : 'as planned';
}

/**
 * Resumes a campaign that had begun. It may be days later, so the owner first confirms how many people still get it. If
 * it is no longer paused, nothing happens: an earlier try may have worked.
 */
export async function resumeCampaign(
  api: Pick<ReturnType<typeof sendsApi>, 'campaign' | 'resume'>,
  id: string,
  isWanted: (left: ReturnType<typeof whatIsLeft>) => Promise<boolean>,
) {
  const { campaign } = await api.campaign(id);
  if (campaign.status === 'paused' && (await isWanted(whatIsLeft(campaign)))) await api.resume(id);
}
