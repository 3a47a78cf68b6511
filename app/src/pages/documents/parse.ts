// Reads a document file into blocks that the window can draw.
import { cut } from '../../shared/cut.ts';
import type { Block, DocumentContent, DrawnEnding } from '../../shared/document-blocks.ts';
import { textOfFile } from '../../shared/table-text.ts';
import { csv } from './csv.ts';
import { drawable } from './drawable.ts';
import { MAX_BLOCKS, MAX_TEXT } from './limits.ts';
import { slides, wordBody } from './word-and-slides.ts';
import { sheets } from './workbook.ts';
import { unzip } from '../../foundation/zip.ts';

const readers: Record<DrawnEnding, (bytes: Buffer, language: string) => DocumentContent> = {
  docx: (bytes) => ({ kind: 'doc', blocks: wordBody(unzip(bytes)) }),
  xlsx: (bytes, language) => ({ kind: 'sheet', blocks: sheets(unzip(bytes), language) }),
  pptx: (bytes) => ({ kind: 'slides', blocks: slides(unzip(bytes)) }),
  csv: (bytes) => ({ kind: 'sheet', blocks: [{ t: 'sheet', name: '', ...csv(textOfFile(bytes)) }] }),
  txt: (bytes) => ({ kind: 'doc', ...lines(bytes) }),
  md: (bytes) => ({ kind: 'md', ...lines(bytes) }),
};

/** Reads a document, with numbers and dates in `language`. Fails if it is damaged or too large unpacked. */
export function parse(bytes: Buffer, extension: DrawnEnding, language = 'en'): DocumentContent {
  const content = readers[extension](bytes, language);
  return { ...content, blocks: drawable(content.blocks) };
}

function lines(bytes: Buffer) {
  const text = cut(textOfFile(bytes), MAX_TEXT);
  const blocks = text
    .split(/\r?\n/)
    .filter((line) => line.trim())
    .slice(0, MAX_BLOCKS)
    .map((x): Block => ({ t: 'p', runs: [{ x }] }));
  return { blocks, text };
}
