import { listeners } from '../../shared/listeners.ts';

/** Tells that the owner has verified another phone number. */
export const phoneProven = listeners();
