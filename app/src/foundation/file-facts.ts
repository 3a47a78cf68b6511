/** What the system means by its facts about files (`Stats`). */

/** The clock by which the system notes when a file was made or changed may be this much behind. */
export const CLOCK_STEP_MS = 20;

/** How many bytes a block has in which the system counts the room that a file takes, and what was written to a disk. */
export const BLOCK = 512;
