const CLOCK = /\d{1,3}(?::\d\d){1,2}/g;

/** Removes all times from a text: clocks and a session's remaining time change even if nothing else does. */
export const withoutClock = (text: string) => text.replace(CLOCK, '');

/** The times in a text that may be appointments, in minutes since midnight. Leaves out clocks, which show seconds. */
export const plannedTimes = (text: string) =>
  (text.match(CLOCK) ?? []).flatMap((time) => {
    const [hours = 0, minutes = 0, seconds] = time.split(':').map(Number);
    return seconds === undefined ? 60 * hours + minutes : [];
  });
