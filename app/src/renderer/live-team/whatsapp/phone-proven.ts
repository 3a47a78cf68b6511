import { listeners } from '../../shared/listeners.ts';

/** The owner has verified another number. */
export const phoneProven = listeners();
