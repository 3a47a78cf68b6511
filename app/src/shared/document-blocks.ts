// The types of a document as the window draws it: only text, tables and pictures, so nothing in it can run.
import type { NotFetched } from './records/media.ts';

/** A piece of text. `b` (bold) and `i` (italic) are missing if the document doesn't set them. */
export interface Run {
  x: string;
  b?: boolean;
  i?: boolean;
}

export interface Paragraph {
  t: 'p' | 'h1' | 'h2' | 'h3' | 'li';
  runs: Run[];
}

/** A part of a document. `allRows` is a table's number of rows, if some are left out. `src` is a data URL. */
export type Block =
  | Paragraph
  | { t: 'table'; rows: string[][]; allRows?: number }
  | { t: 'img'; src: string }
  | { t: 'sheet'; name: string; rows: string[][]; allRows?: number }
  | { t: 'slide'; items: Block[] };

export interface DocumentContent {
  kind: 'doc' | 'sheet' | 'slides' | 'md';
  blocks: Block[];
  /** The document's source text, only for plain text and markdown. */
  text?: string;
}

/**
 * A document, or why there is none. "no_view": the window can't show this type of file or, if `reason` is set, can't
 * read the file.
 */
export type DocumentBlocks =
  | ({ ok: true } & DocumentContent)
  | { ok: false; status: 'no_view'; reason?: string }
  | ({ ok: false } & NotFetched);

const drawnEndings = ['docx', 'xlsx', 'pptx', 'csv', 'txt', 'md'] as const;
const documentEndings: string[] = [...drawnEndings, 'doc', 'xls', 'ppt', 'zip'];

export type DrawnEnding = (typeof drawnEndings)[number];

export const isDrawn = (ending: string): ending is DrawnEnding => drawnEndings.some((one) => one === ending);

/** Whether the window draws this file itself, or shows a card for it, instead of loading it as a web page. */
export const isDoc = (url: string) => documentEndings.includes(extOf(url));

/** The file ending of an address in lower case, or "". The end of the host's name, as in "shop.md", doesn't count. */
export const extOf = (url: string) => endingOf(url.replace(/[?#].*/s, '').replace(/^https?:\/\/[^/]*/i, ''));

/** The ending of a downloaded file. Taken from its name if the address has no ending of a document. */
export const fileEnding = (url: string, name = '') => (!isDoc(url) && endingOf(name)) || extOf(url);

const endingOf = (name: string) => /\.([a-z0-9]{2,5})$/i.exec(name)?.[1]?.toLowerCase() ?? '';
