// What the owner has been told of. The watcher and the followed runs see the same things, and each is announced once.

const seenApprovals = new Set<string>();
/** A run's event doesn't carry the id under which the watcher will meet its request or question. */
const toldLive = new Set<string>();

export type Need = 'request' | 'question';

/** True the first time a key comes; from then on it counts as told. */
export function isNews(key: string): boolean {
  const isKnown = seenApprovals.has(key);
  seenApprovals.add(key);
  return !isKnown;
}

export function markToldLive(need: Need, conversationId: string) {
  toldLive.add(`${need}:${conversationId}`);
}

/** Whether a followed run has announced this; a mark answers for one thing only. */
export function takeLiveMark(need: Need, conversationId = ''): boolean {
  return toldLive.delete(`${need}:${conversationId}`);
}

export function forgetAnnounced() {
  seenApprovals.clear();
  toldLive.clear();
}
