import { minutesAndSeconds } from '../../shared/platform-time.ts';

/** The time since `from`, such as "0:07" or "12:40". */
export const sinceClock = (from: number) => minutesAndSeconds(Date.now() - from);
