// The codes of a change that ended without an answer. They cross to the pages in the error mark.

/** It left, and nobody knows whether it was done. */
export const NO_ANSWER = 'NO_ANSWER';
/** It didn't leave: an earlier one like it may have been done, and the owner wants to look first. */
export const CHECK_FIRST = 'CHECK_FIRST';
