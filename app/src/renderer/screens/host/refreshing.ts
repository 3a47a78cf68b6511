import { listeners } from '../../shared/listeners.ts';

/** Tells a time, such as when the owner pressed "Refresh": views read again what they have read before that time. */
export const refreshes = listeners<number>();
