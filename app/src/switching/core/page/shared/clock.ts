const CLOCK = /\d{1,3}(?::\d\d){1,2}/g;

/** A clock, or what is left of a session, may tick for as long as the page stands: that is neither loading nor a change. */
export const withoutClock = (text: string) => text.replace(CLOCK, '');

/** Times that may be a plan, such as a day's free hours, in minutes. Nobody plans to the second. */
export const plannedTimes = (text: string) =>
  (text.match(CLOCK) ?? []).flatMap((time) => {
    const [hours = 0, minutes = 0, seconds] = time.split(':').map(Number);
    return seconds === undefined ? 60 * hours + minutes : [];
  });
