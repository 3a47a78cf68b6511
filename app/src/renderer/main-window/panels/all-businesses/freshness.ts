import { DAY_MS } from '../../../../shared/durations.ts';
import type { BusinessWaitingItem } from '../../../../shared/records/business.ts';
import { serverMs } from '../../../shared/platform-time.ts';

const FRESH_DAYS = 14;

/**
 * Whether an item is recent; older items are folded away. An item without a readable time counts as recent, so that it
 * is never hidden.
 */
export function isFresh({ at }: Pick<BusinessWaitingItem, 'at'>, now = Date.now()): boolean {
  const began = serverMs(at);
  return !began || now - began < FRESH_DAYS * DAY_MS;
}
