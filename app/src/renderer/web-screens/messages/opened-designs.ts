// Counts the saved designs that were opened. If the owner allows images, that holds for the open email, and not for a
// design that replaces it in the same editor.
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
