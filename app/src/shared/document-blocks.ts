// A document as the window draws it: plain text, tables and pictures, with nothing in it that could run.
import type { NotFetched } from './records/media.ts';

/** A stretch of text. `b` (bold) and `i` (italic) are there only when the document says yes or no to them. */
export interface Run {
  x: string;
  b?: boolean;
  i?: boolean;
}

export interface Paragraph {
  t: 'p' | 'h1' | 'h2' | 'h3' | 'li';
  runs: Run[];
}

/** Rows are not padded to one length; `allRows` is their number where only the first are here. A picture's `src` is a data address. */
export type Block =
  | Paragraph
  | { t: 'table'; rows: string[][]; allRows?: number }
  | { t: 'img'; src: string }
  | { t: 'sheet'; name: string; rows: string[][]; allRows?: number }
  | { t: 'slide'; items: Block[] };

export interface DocumentContent {
  kind: 'doc' | 'sheet' | 'slides' | 'md';
  blocks: Block[];
  /** Only of plain text and markdown. */
  text?: string;
}

/** "no_view": the app can't draw this file; with a reason when reading it failed. */
export type DocumentBlocks =
  | ({ ok: true } & DocumentContent)
  | { ok: false; status: 'no_view'; reason?: string }
  | ({ ok: false } & NotFetched);

const drawnEndings = ['docx', 'xlsx', 'pptx', 'csv', 'txt', 'md'] as const;
const documentEndings: string[] = [...drawnEndings, 'doc', 'xls', 'ppt', 'zip'];

export type DrawnEnding = (typeof drawnEndings)[number];

export const isDrawn = (ending: string): ending is DrawnEnding => drawnEndings.some((one) => one === ending);

/** A file that a page view could only download. */
export const isDoc = (url: string) => documentEndings.includes(extOf(url));

/** In lower case, or empty. The ending of a host ("shop.md") is not that of a file. */
export const extOf = (url: string) => endingOf(url.replace(/[?#].*/s, '').replace(/^https?:\/\/[^/]*/i, ''));

/** A download often comes from an address that says nothing of its kind; then its name does. */
export const fileEnding = (url: string, name = '') => (!isDoc(url) && endingOf(name)) || extOf(url);

const endingOf = (name: string) => /\.([a-z0-9]{2,5})$/i.exec(name)?.[1]?.toLowerCase() ?? '';
