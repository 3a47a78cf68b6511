import { DAY_MS } from '../../../../shared/durations.ts';
import type { BusinessWaitingItem } from '../../../../shared/records/business.ts';
import { serverMs } from '../../../shared/platform-time.ts';

const FRESH_DAYS = 14;

/** An item without a readable time always counts as fresh, so that it is never folded away. */
export function isFresh({ at }: Pick<BusinessWaitingItem, 'at'>, now = Date.now()): boolean {
  const began = serverMs(at);
  return !began || now - began < FRESH_DAYS * DAY_MS;
}
