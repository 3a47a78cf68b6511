/**
 * The platform's clock, as its answers tell it. What the platform or the owner set an end to is judged by this one: the
 * computer's may be hours apart from it, and somebody may set it at any moment. How long something takes or waits is
 * measured by `performance.now()`.
 */

/** Clocks no further apart count as one. A date is cut to a second, and was on its way for a while. */
const NEAR_MS = 5000;

/** What to add to `performance.now()`, which nobody can set. Unknown before the first answer. */
let start: number | undefined;

/** Passes an answer on. One that a server between here and there had kept tells an old time. */
export function noteTimeOf(answer: Response): Response {
  const { headers } = answer;
  const told = Date.parse(headers.get('date') ?? '') - performance.now();
  // of two near ones the later is closer to the truth
  const isBetter = start === undefined || told > start || start - told > NEAR_MS;
  if (!Number.isNaN(told) && !headers.has('age') && isBetter) start = told;
  return answer;
}

/** Epoch milliseconds; the computer's clock until the platform has answered. */
export function platformNow(): number {
  return start === undefined ? Date.now() : Math.round(start + performance.now());
}

/** The same moment on the computer's clock, for whoever shows it. 0 stays: it stands for no end. */
export function onThisClock(platformTime: number): number {
  const apart = Date.now() - platformNow();
  return platformTime && Math.abs(apart) > NEAR_MS ? platformTime + apart : platformTime;
}
