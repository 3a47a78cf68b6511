// Error codes of changes (requests that write) that weren't answered or not sent. Pages read them from the error mark.

/** The change was sent, but no answer came, so it may or may not have been done. */
export const NO_ANSWER = 'NO_ANSWER';
/** No answer came, but a look at the record has shown that the change wasn't done. */
export const NOT_ARRIVED = 'NOT_ARRIVED';
/** Not sent: an earlier change like it may have been done, and the owner wants to check first. */
export const CHECK_FIRST = 'CHECK_FIRST';
/** Not sent: an earlier, different decision about the same thing has turned out to be done. */
export const DECIDED_BEFORE = 'DECIDED_BEFORE';

const CODES = [NO_ANSWER, NOT_ARRIVED, CHECK_FIRST, DECIDED_BEFORE] as const;
export type NoAnswer = (typeof CODES)[number];

/** The failure's code, if it is one of these. */
export const noAnswerIn = (failure: unknown): NoAnswer | undefined =>
  CODES.find((code) => code === Object(failure).code);
