import { listeners } from '../../shared/listeners.ts';

/** Tells the time at which the owner pressed "Refresh". Every tab reads again what it has read before that. */
export const refreshes = listeners<number>();
