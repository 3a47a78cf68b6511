import { listeners } from '../../shared/listeners.ts';

/** Tells the time at which the owner pressed "Refresh". Every tab then reads again what it read before that time. */
export const refreshes = listeners<number>();
