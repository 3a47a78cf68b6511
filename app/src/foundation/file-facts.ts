/** What the system means by its facts about files (`Stats`). */
import type { Stats } from 'node:fs';

/**
 * Identifies a file itself: it keeps this text when it is renamed, moved within its disk or written to, and no later file
 * gets it. Some disks don't tell when a file was made; there, a file that has changed counts as another one.
 */
export const idOfFile = ({ dev, ino, birthtimeMs, size, mtimeMs }: Stats) =>
  [dev, ino, ...(birthtimeMs > 0 ? [birthtimeMs] : [size, mtimeMs])]
    .map((number) => Math.floor(number).toString(36))
    .join(' ');

/** The times at which a file was made or changed, as the system notes them, may be this much behind `Date.now()`. */
export const CLOCK_STEP_MS = 20;

/**
 * Within this time, also on a busy computer, Linux writes a changed part of a file (a page) to the disk. Until then it
 * neither notes nor counts further changes of the same page.
 */
export const UNWRITTEN_MS = 60_000;

/** A block's size in bytes. The system counts in blocks how much room files take and how much was written to a disk. */
export const BLOCK = 512;
