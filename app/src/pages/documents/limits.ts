// Limits for reading documents, since anybody may have made the file.

const MIB = 1024 * 1024;

/** The largest picture, in bytes. */
export const MAX_PICTURE = 6 * MIB - 1;
/** The most bytes of all pictures together. A picture counts each time it is shown. */
export const MAX_PICTURES = 32 * MIB;

/** How many blocks of a document or slide are read, or how many lines of a text. The rest is left out. */
export const MAX_BLOCKS = 1500;
export const MAX_ROWS = 300;
/** Cuts a table and adds its full number of rows for the window to show: the cut may have removed the totals. */
export const firstRows = (rows: string[][], allRows = rows.length) => ({
  rows: rows.slice(0, MAX_ROWS),
  ...(allRows > MAX_ROWS && { allRows }),
});
export const MAX_COLS = 40;
export const MAX_SLIDES = 80;
/** The most characters of a text file. */
export const MAX_TEXT = 200_000;

/** The most characters of a paragraph or of a table's row. Longer texts take very long to lay out. */
export const MAX_PARAGRAPH = 20_000;
export const MAX_CELL = 5000;
/** The characters that each cell keeps even if the row is too long. */
export const LEAST_CELL = 100;
export const MAX_TABLE_COLS = 100;
/** The most blocks of a document that the window draws. */
export const MAX_DRAWN_BLOCKS = 2000;
/** The most that the window can draw without freezing. A piece is a run of text or a cell. */
export const MAX_DRAWN = { characters: 4_000_000, pieces: 250_000 };
/** The most that the window can draw in one block, which is drawn without a pause. */
export const MAX_DRAWN_AT_ONCE = { characters: 1_000_000, pieces: 20_000 };
