/**
 * Tells the platform's time, from the header `Date` of its answers. For deadlines, since the computer's clock may be
 * wrong or be changed. How long something takes is measured with `performance.now()`.
 */
import { textOrJson } from '../foundation/outside-values.ts';

/** Times less than this apart count as the same: the header has whole seconds, and an answer takes a moment. */
const NEAR_MS = 5000;

/** The platform's time minus `performance.now()`, which goes on evenly even if somebody sets the computer's clock. */
let start: number | undefined;

/** Reads the platform's time from an answer and returns the answer. Ignores answers from a cache, whose time is old. */
export function noteTimeOf(answer: Response): Response {
  const { headers } = answer;
  const told = Date.parse(headers.get('date') ?? '') - performance.now();
  // of two similar values the larger one is more exact, since its answer took less time to arrive
  const isBetter = start === undefined || told > start || start - told > NEAR_MS;
  if (!Number.isNaN(told) && !headers.has('age') && isBetter) start = told;
  return answer;
}

/** The platform's time in milliseconds since 1970. Until the platform has answered, the computer's time. */
export function platformNow(): number {
  return start === undefined ? Date.now() : Math.round(start + performance.now());
}

/** Reads a time in a record of the platform, which is in UTC and often has no zone. 0 if it isn't a time. */
export const platformTimeOf = (text: unknown): number =>
  Date.parse(textOrJson(text).replace(/(z|[+-]\d\d:?\d\d)?$/i, (zone) => zone || 'Z')) || 0;

/** Converts a time of the platform into the computer's, to show it. 0 means "no limit" and stays 0. */
export function onThisClock(platformTime: number): number {
  const apart = Date.now() - platformNow();
  return platformTime && Math.abs(apart) > NEAR_MS ? platformTime + apart : platformTime;
}
