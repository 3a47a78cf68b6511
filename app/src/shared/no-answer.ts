// The codes of a change that ended without an answer. They cross to the pages in the error mark.

/** It left, and nobody knows whether it was done. */
export const NO_ANSWER = 'NO_ANSWER';
/** No answer came either, but what it would have changed is as it was. */
export const NOT_ARRIVED = 'NOT_ARRIVED';
/** It didn't leave: an earlier one like it may have been done, and the owner wants to look first. */
export const CHECK_FIRST = 'CHECK_FIRST';
/** It didn't leave: an earlier one, which decided otherwise, has been found to have arrived. */
export const DECIDED_BEFORE = 'DECIDED_BEFORE';

const CODES = [NO_ANSWER, NOT_ARRIVED, CHECK_FIRST, DECIDED_BEFORE] as const;
export type NoAnswer = (typeof CODES)[number];

/** Which of them a failure has. */
export const noAnswerIn = (failure: unknown): NoAnswer | undefined =>
  CODES.find((code) => code === Object(failure).code);
