const CLOCK = /\d{1,3}(?::\d\d){1,2}/g;

/** A clock, or what is left of a session, may tick for as long as the page stands: that is neither loading nor a change. */
export const withoutClock = (text: string) => text.replace(CLOCK, '');
