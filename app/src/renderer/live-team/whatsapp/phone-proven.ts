import { listeners } from '../../shared/listeners.ts';

/** The owner has proven another number. */
export const phoneProven = listeners();
