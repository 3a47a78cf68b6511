// What the owner allowed a mail may not hold for the saved design that takes its place in the same editor.
import { useSyncExternalStore } from 'react';
import { listeners } from '../../shared/listeners.ts';

let count = 0;
const changed = listeners();

export function noteOpenedDesign() {
  count++;
  changed.tell();
}

/** Another number with each saved design that is opened. */
export const useOpenedDesign = () => useSyncExternalStore(changed.add, () => count);
