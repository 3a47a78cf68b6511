// Counts how often a saved design was opened, so that a preview notices that its email was replaced. Images that the
// owner has allowed in one email aren't allowed in the next one.
import { useSyncExternalStore } from 'react';
import { listeners } from '../../shared/listeners.ts';

let count = 0;
const changed = listeners();

export function noteOpenedDesign() {
  count++;
  changed.tell();
}

/** A number that changes whenever a saved design is opened. */
export const useOpenedDesignCount = () => useSyncExternalStore(changed.add, () => count);
