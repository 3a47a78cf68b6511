// Remembers which notices were shown, since the same thing may be reported by `waiting-watcher.ts` and by a followed
// run: one whose events the app receives while the agent works.

const seenApprovals = new Set<string>();
/**
 * Requests and questions that a run has reported. They are noted by conversation, since a run's events don't have their
 * ids.
 */
const toldLive = new Set<string>();

export type Need = 'request' | 'question';

/** Whether a notice is new: true only the first time for each key. */
export function isNews(key: string): boolean {
  const isKnown = seenApprovals.has(key);
  seenApprovals.add(key);
  return !isKnown;
}

/**
 * Notes an item that the owner has settled, so that no notice is shown. It may still be in a list of waiting items that
 * the app has requested from the platform before.
 */
export function noteKnown(id: string) {
  for (const key of [id, `request:${id}`, `question:${id}`]) seenApprovals.add(key);
}

export function markToldLive(need: Need, conversationId: string) {
  toldLive.add(`${need}:${conversationId}`);
}

/** Whether the events of an agent's run have already announced this request or question. True only once for each. */
export function takeLiveMark(need: Need, conversationId = ''): boolean {
  return toldLive.delete(`${need}:${conversationId}`);
}

export function forgetAnnounced() {
  seenApprovals.clear();
  toldLive.clear();
}
