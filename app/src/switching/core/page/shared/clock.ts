const CLOCK = /\d{1,3}(?::\d\d){1,2}/g;

/**
 * Removes clocks and the remaining time of a session from a text. Such times always change, even if the page has loaded
 * and nothing else changes.
 */
export const withoutClock = (text: string) => text.replace(CLOCK, '');

/**
 * The times in a text that may be appointments, such as a day's free hours, in minutes since midnight. Leaves out times
 * with seconds, which are clocks.
 */
export const plannedTimes = (text: string) =>
  (text.match(CLOCK) ?? []).flatMap((time) => {
    const [hours = 0, minutes = 0, seconds] = time.split(':').map(Number);
    return seconds === undefined ? 60 * hours + minutes : [];
  });
