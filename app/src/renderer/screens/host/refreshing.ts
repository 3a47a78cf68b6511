import { listeners } from '../../shared/listeners.ts';

/** The owner has pressed "Refresh", at that time. What was read earlier is read again, in every tab. */
export const refreshes = listeners<number>();
