import { listeners } from '../../shared/listeners.ts';

/** Makes all views read again what they have read before a given time, such as the press of "Refresh". */
export const refreshes = listeners<number>();
