// Codes of changes (requests that write) that got no answer or weren't sent. Pages read the codes from the end of the
// error's message.

/** The change was sent but got no answer, so it may or may not have been done. */
export const NO_ANSWER = 'NO_ANSWER';
/** The change got no answer, and a check on the platform has shown that the change wasn't done. */
export const NOT_ARRIVED = 'NOT_ARRIVED';
/** The change wasn't sent: an earlier try of the same change may have been done, and the owner wants to check first. */
export const CHECK_FIRST = 'CHECK_FIRST';
/** The decision wasn't sent, since an earlier, different decision about the same thing was already done. */
export const DECIDED_BEFORE = 'DECIDED_BEFORE';

const CODES = [NO_ANSWER, NOT_ARRIVED, CHECK_FIRST, DECIDED_BEFORE] as const;
export type NoAnswer = (typeof CODES)[number];

/** The failure's code, if it is one of these four. */
export const noAnswerIn = (failure: unknown): NoAnswer | undefined =>
  CODES.find((code) => code === Object(failure).code);
