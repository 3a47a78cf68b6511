/**
 * The platform's time, from the header `Date` of its answers. Used for deadlines, since the computer's clock may be
 * wrong or be changed. To measure how long something takes, use `performance.now()`.
 */

/** Smaller differences are ignored: the header has whole seconds, and the answer takes a moment to arrive. */
const NEAR_MS = 5000;

/** Platform time minus `performance.now()`, which doesn't depend on the clock. Undefined before the first answer. */
let start: number | undefined;

/** Reads the time from an answer and returns the answer. Ignores cached answers, which have an old time. */
export function noteTimeOf(answer: Response): Response {
  const { headers } = answer;
  const told = Date.parse(headers.get('date') ?? '') - performance.now();
  // of two similar times the later one is more exact
  const isBetter = start === undefined || told > start || start - told > NEAR_MS;
  if (!Number.isNaN(told) && !headers.has('age') && isBetter) start = told;
  return answer;
}

/** Epoch milliseconds. By the computer's clock until the platform has answered. */
export function platformNow(): number {
  return start === undefined ? Date.now() : Math.round(start + performance.now());
}

/** Converts a platform time into the computer's time, to show it. 0, which means "no limit", stays 0. */
export function onThisClock(platformTime: number): number {
  const apart = Date.now() - platformNow();
  return platformTime && Math.abs(apart) > NEAR_MS ? platformTime + apart : platformTime;
}
