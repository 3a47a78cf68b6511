import { DAY_MS } from '../../../../shared/durations.ts';
import type { BusinessWaitingItem } from '../../../../shared/records/business.ts';
import { serverMs } from '../../../shared/platform-time.ts';

const FRESH_DAYS = 14;

/** Whether an item is recent; others are folded away. Without a readable time it counts as recent. */
export function isFresh({ at }: Pick<BusinessWaitingItem, 'at'>, now = Date.now()): boolean {
  const began = serverMs(at);
  return !began || now - began < FRESH_DAYS * DAY_MS;
}
