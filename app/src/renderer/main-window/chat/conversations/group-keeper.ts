// Keeps one business's groups. The platform stores them only as a whole list, which agents and the owner's other devices
// write too. So a change is held until a new reading has given the list to apply it to, and calls go one at a time.
import type { ConversationGroup } from '../../../../shared/records/agent.ts';

export type GroupChange = (groups: ConversationGroup[]) => ConversationGroup[];

export interface GroupStore {
  read(): Promise<{ groups?: ConversationGroup[] }>;
  write(groups: ConversationGroup[]): Promise<{ groups?: ConversationGroup[] }>;
  onChanged(): void;
  /** The change went back. */
  onRefused(failure: unknown): void;
}

export function makeGroupKeeper(store: GroupStore, retryAfterMs = 6000) {
  let stored: ConversationGroup[] = [];
  let isFresh = false;
  let wasAsked = false;
  const held: GroupChange[] = [];
  let lastTurn = Promise.resolve();
  let retry: ReturnType<typeof setTimeout> | undefined;

  /** Reads unless the list is fresh, then stores what is held. Never fails. */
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
    /** With the changes that the platform has not answered yet. */
    shown: () => held.reduce((groups, change) => change(groups), stored),
    /** A reading has ended, well or not. */
    wasAsked: () => wasAsked,
    /** Changes are held for want of a good reading. */
    waitsForReading: () => !isFresh && held.length > 0,
    /** Somebody else may have changed the list. */
    doubt: () => void (isFresh = false),
    /** Shows at once. Resolves when it is stored, refused or left waiting for a reading. */
    change(change: GroupChange) {
      held.push(change);
      isFresh = false;
      store.onChanged();
      return sync();
    },
  };
}
