import { listeners } from '../../shared/listeners.ts';

/** The owner has verified another phone number. */
export const phoneProven = listeners();
