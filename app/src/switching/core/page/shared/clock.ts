const CLOCK = /\d{1,3}:\d\d:\d\d/g;

/** A time with its seconds may tick for as long as the page stands: that is neither loading nor a change. */
export const withoutClock = (text: string) => text.replace(CLOCK, '');
