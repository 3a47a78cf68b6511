// How much of a document is read. Anybody may have made the file, so everything in it that can grow has an end.

const MIB = 1024 * 1024;

/** One picture. */
export const MAX_PICTURE = 6 * MIB - 1;
/** All pictures, each as often as it is shown. */
export const MAX_PICTURES = 32 * MIB;

/** Of a body or of one slide; the lines of a text. */
export const MAX_BLOCKS = 1500;
export const MAX_ROWS = 300;
/** What stands at the end, such as the total, is missing then, so that the window says how many rows there are. */
export const firstRows = (rows: string[][], allRows = rows.length) => ({
  rows: rows.slice(0, MAX_ROWS),
  ...(allRows > MAX_ROWS && { allRows }),
});
export const MAX_COLS = 40;
export const MAX_SLIDES = 80;
/** The characters of a text file. */
export const MAX_TEXT = 200_000;

/** In characters; also of one row. The time to lay out one text grows much faster than its length. */
export const MAX_PARAGRAPH = 20_000;
export const MAX_CELL = 5000;
/** What a cell keeps also when those before it have used up their row. */
export const LEAST_CELL = 100;
export const MAX_TABLE_COLS = 100;
/** Tables and sheets count too. */
export const MAX_DRAWN_BLOCKS = 2000;
/** What the window can draw and still answer. A piece is a run or a cell. */
export const MAX_DRAWN = { characters: 4_000_000, pieces: 250_000 };
/** A block is drawn in one go. */
export const MAX_DRAWN_AT_ONCE = { characters: 1_000_000, pieces: 20_000 };
