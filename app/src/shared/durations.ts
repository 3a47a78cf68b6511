// Lengths of time in milliseconds. Don't use them to count days of a calendar, since a day on which the clocks change
// is an hour shorter or longer. Calculate with dates instead, see `zoned-time.ts`.
export const MINUTE_MS = 60_000;
export const HOUR_MS = 60 * MINUTE_MS;
export const DAY_MS = 24 * HOUR_MS;
