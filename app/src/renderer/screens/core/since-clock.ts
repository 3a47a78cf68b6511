import { minutesAndSeconds } from '../../shared/platform-time.ts';

/** How long ago it was: 0:07, 12:40. */
export const sinceClock = (from: number) => minutesAndSeconds(Date.now() - from);
