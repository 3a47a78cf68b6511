// The things that wait for the owner in all businesses, and those settled since the list was read. Draws nothing.
import type { BusinessWaitingItem } from '../../../../shared/records/business.ts';
import { listeners } from '../../../shared/listeners.ts';
import { qv2 } from '../../../shared/qv2.ts';
import { onDecisionUnderWay } from '../../chat/cards/index.ts';
import { businesses } from '../../ground/businesses/index.ts';
import { whenSignedIn } from '../../ground/sign-in/index.ts';
import { forgetOldSettled, onSettled } from '../waiting/index.ts';
import { isFresh } from './freshness.ts';

const changed = listeners();
/**
 * Maps the id of each settled item to the time when it was settled. A settled item isn't counted, but stays in `items`
 * until a new list arrives.
 */
const settled = new Map<string, number>();
let items: BusinessWaitingItem[] | undefined;

export const onWaitingAnywhere = changed.add;
export const tellWaitingAnywhere = () => changed.tell();
export const waitingItems = () => items ?? [];
export const isSettled = (id: string) => settled.has(id);

export function startWaitingAnywhere() {
  qv2.onBusinessesWaiting(({ waiting }) => takeWaiting(waiting));
  onSettled(settle);
  onDecisionUnderWay(tellWaitingAnywhere);
  whenSignedIn(() => requestIdleCallback(() => void catchUp(), { timeout: 2000 }), { afterMainView: true });
}

/**
 * Reads the waiting items at the start: the main process's first update may have come before this page listened, and
 * the next one comes minutes later.
 */
async function catchUp() {
  if (items || businesses.items.length < 2) return;
  const answer = await qv2.businessAll().catch(() => null); // if this fails, the next update brings the list
  if (answer && !items) takeWaiting(answer.waiting);
}

export function takeWaiting(waiting?: BusinessWaitingItem[]) {
  forgetOldSettled(settled);
  items = (waiting ?? []).filter(({ id }) => !settled.has(id));
  changed.tell();
}

export function settle(id: string) {
  settled.set(id, Date.now());
  changed.tell();
}

/** The number of recent things that wait, in one business or in all. */
export const freshCount = (businessId?: string) =>
  waitingItems().filter(
    (item) => isFresh(item) && !isSettled(item.id) && (!businessId || item.business_id === businessId),
  ).length;
