/** What the system means by its facts about files (`Stats`). */

/** The clock by which the system notes when a file was made or changed may be this much behind. */
export const CLOCK_STEP_MS = 20;

/** A block's size in bytes. The system counts in blocks how much room files take and how much was written to a disk. */
export const BLOCK = 512;
