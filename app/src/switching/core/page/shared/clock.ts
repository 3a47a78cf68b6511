const CLOCK = /\d{1,3}(?::\d\d){1,2}/g;

/** Clocks, and the remaining time of a session, may always change. That is neither loading nor a change. */
export const withoutClock = (text: string) => text.replace(CLOCK, '');

/** Times in minutes that may be appointments, such as a day's free hours. Those with seconds aren't. */
export const plannedTimes = (text: string) =>
  (text.match(CLOCK) ?? []).flatMap((time) => {
    const [hours = 0, minutes = 0, seconds] = time.split(':').map(Number);
    return seconds === undefined ? 60 * hours + minutes : [];
  });
