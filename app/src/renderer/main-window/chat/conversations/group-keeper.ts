// Keeps the groups of one business. The platform stores only the whole list, and agents and the owner's other devices
// change this list too. So the list is read again before each change, and requests are sent one at a time.
import type { ConversationGroup } from '../../../../shared/records/agent.ts';

export type GroupChange = (groups: ConversationGroup[]) => ConversationGroup[];

interface GroupStore {
  read(): Promise<{ groups?: ConversationGroup[] }>;
  write(groups: ConversationGroup[]): Promise<{ groups?: ConversationGroup[] }>;
  onChanged(): void;
  /** Called when the platform has refused a change, which is then undone. */
  onRefused(failure: unknown): void;
}

export function makeGroupKeeper(store: GroupStore, retryAfterMs = 6000) {
  let stored: ConversationGroup[] = [];
  let isFresh = false;
  let wasAsked = false;
  const held: GroupChange[] = [];
  let lastTurn = Promise.resolve();
  let retry: ReturnType<typeof setTimeout> | undefined;

  /** Reads the groups unless they are fresh, then sends the waiting changes (`held`) to the platform. Never throws. */
  const sync = (): Promise<void> => (lastTurn = lastTurn.then(takeTurn));

  async function takeTurn() {
    clearTimeout(retry);
    if (!isFresh && !(await read())) {
      if (held.length) retry = setTimeout(sync, retryAfterMs);
      return;
    }
    for (let change; (change = held[0]);) await write(change);
  }

  async function read() {
    const answer = await store.read().catch(() => null);
    wasAsked = true;
    if (answer) {
      stored = Array.isArray(answer.groups) ? answer.groups : [];
      isFresh = true;
    }
    store.onChanged();
    return answer !== null;
  }

  async function write(change: GroupChange) {
    const next = change(stored);
    try {
      const { groups } = await store.write(next);
      stored = Array.isArray(groups) ? groups : next;
    } catch (failure) {
      store.onRefused(failure);
    }
    held.shift();
    store.onChanged();
  }

  return {
    sync,
    /** The groups to show, including the changes that the platform hasn't answered yet. */
    shown: () => held.reduce((groups, change) => change(groups), stored),
    /** Whether a read has ended, successfully or not. */
    wasAsked: () => wasAsked,
    /** Whether changes are waiting for a successful read. */
    waitsForReading: () => !isFresh && held.length > 0,
    /** Marks the groups as outdated, because someone else may have changed them. The next `sync` reads them again. */
    markStale: () => void (isFresh = false),
    /**
     * Shows the change at once. Resolves when the change was stored or refused, or has to wait for a successful read.
     */
    change(change: GroupChange) {
      held.push(change);
      isFresh = false;
      store.onChanged();
      return sync();
    },
  };
}
