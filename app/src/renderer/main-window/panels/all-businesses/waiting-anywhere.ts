// What waits in all businesses, as last heard, and what the owner has settled since. No view.
import type { BusinessWaitingItem } from '../../../../shared/records/business.ts';
import { listeners } from '../../../shared/listeners.ts';
import { qv2 } from '../../../shared/qv2.ts';
import { onDecisionUnderWay } from '../../chat/cards/index.ts';
import { businesses } from '../../ground/businesses/index.ts';
import { whenSignedIn } from '../../ground/sign-in/index.ts';
import { onSettled } from '../waiting/index.ts';
import { isFresh } from './freshness.ts';

/** So long a list may have been on its way. One that names a settled thing later than that is believed. */
const ON_ITS_WAY_MS = 60_000;

const changed = listeners();
/** When, by id. A settled thing no longer counts, but stays in the list until the next one comes. */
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
  whenSignedIn(() => requestIdleCallback(() => void catchUp(), { timeout: 2000 }), { wait: true });
}

/** The watcher's first beat may be over before the page listens, and its next is minutes away. */
async function catchUp() {
  if (items || businesses.items.length < 2) return;
  const answer = await qv2.businessAll().catch(() => null); // then the count comes with that next beat
  if (answer && !items) takeWaiting(answer.waiting);
}

export function takeWaiting(waiting?: BusinessWaitingItem[]) {
  for (const [id, at] of settled) if (Date.now() - at > ON_ITS_WAY_MS) settled.delete(id);
  items = (waiting ?? []).filter(({ id }) => !settled.has(id));
  changed.tell();
}

export function settle(id: string) {
  settled.set(id, Date.now());
  changed.tell();
}

/** Of one business, or of all. */
export const freshCount = (businessId?: string) =>
  waitingItems().filter(
    (item) => isFresh(item) && !isSettled(item.id) && (!businessId || item.business_id === businessId),
  ).length;
