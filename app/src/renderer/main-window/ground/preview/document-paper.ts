// Draws the blocks of a document. All text is inserted as text, so nothing in a document can run.
import './paper.css';
import { cut } from '../../../../shared/cut.ts';
import type { Block, DocumentContent, Run } from '../../../../shared/document-blocks.ts';
import { el } from '../../../shared/element.ts';
import { h } from '../../../shared/h.ts';
import { markdownView } from '../../../shared/chat-markdown/draw.ts';
import { textDirection } from '../../../shared/text-direction.ts';
import { formatNumber } from '../../../words/figures.ts';
import { tf } from '../../../words/lookup.ts';
import { drawTable } from './document-table.ts';

const TILE = { blocks: 14, rows: 12, cells: 6 };
/** Limits for Markdown, which is drawn in one go. Blank lines count. Marks are characters such as `*` and `|`. */
const MARKDOWN = { lines: 3000, tileLines: 40, lettersOfLine: 20_000, marksOfBlock: 4000 };
/** A long document is drawn in turns of this length, so that the window can react between them. */
const TURN_MS = 12;
/** How many characters decide in which direction a text is written. */
const DIRECTION_SAMPLE = 1000;

export function documentPaper({ kind, blocks, text = '' }: DocumentContent, small: boolean): HTMLElement {
  const paper = el('article', `doc-paper k-${kind}`);
  if (kind === 'md') {
    markdownView(paper).show(drawableMarkdown(text, small ? MARKDOWN.tileLines : MARKDOWN.lines));
  } else {
    void drawInTurns(paper, small ? blocks.slice(0, TILE.blocks).map(forTile) : blocks);
  }
  return paper;
}

/** The part of a Markdown text that is drawn: it ends with "…" before anything too large to be laid out at once. */
function drawableMarkdown(text: string, mostLines: number): string {
  const lines = text.split('\n', mostLines).map((line) => cut(line, MARKDOWN.lettersOfLine));
  let marks = 0;
  const tooMuch = lines.findIndex((line) => {
    marks = (line.includes('|') ? marks : 0) + (line.match(/[|*_`~[]+/g)?.length ?? 0);
    return marks > MARKDOWN.marksOfBlock;
  });
  return (tooMuch < 0 ? lines : [...lines.slice(0, tooMuch), '…']).join('\n');
}

async function drawInTurns(paper: HTMLElement, blocks: Block[]) {
  let turnEnd = performance.now() + TURN_MS;
  for (const block of blocks) {
    if (performance.now() > turnEnd) {
      await new Promise((resolve) => setTimeout(resolve));
      turnEnd = performance.now() + TURN_MS;
    }
    paper.append(drawBlock(block));
  }
}

function forTile(block: Block): Block {
  if (!('rows' in block)) return block;
  const rows = block.rows.slice(0, TILE.rows).map((row) => row.slice(0, TILE.cells));
  return { ...block, rows, allRows: undefined };
}

function drawBlock(block: Block): HTMLElement {
  switch (block.t) {
    case 'table':
      return block.allRows
        ? h('div', directedTable(block.rows), rowsLeftOut(block.rows, block.allRows))
        : directedTable(block.rows);
    case 'sheet': {
      const sheet = el('section', 'doc-sheet');
      const table = directedTable(block.rows, 'grid');
      sheet.dir = table.dir;
      if (block.name) sheet.append(directed(el('h3', '', block.name), block.name));
      sheet.append(table);
      if (block.allRows) sheet.append(rowsLeftOut(block.rows, block.allRows));
      return sheet;
    }
    case 'slide': {
      const slide = el('section', 'doc-slide');
      slide.append(...block.items.map(drawBlock));
      return slide;
    }
    case 'img':
      return drawPicture(block.src);
    default: {
      const paragraph = block.t === 'li' ? el('p', 'doc-li') : el(block.t);
      paragraph.append(...block.runs.map(drawRun));
      paragraph.style.setProperty('--letters', String(paragraph.textContent.length));
      return directed(paragraph, paragraph.textContent);
    }
  }
}

const rowsLeftOut = (rows: string[][], all: number) =>
  el('p', 'muted', () =>
    tf('preview_first_rows', { shown: formatNumber(rows.length), all: formatNumber(all) }),
  );

/** Draws a picture from a data URL, as a blob: a large data URL would be read several times and block the window. */
function drawPicture(dataAddress: string): HTMLElement {
  const [type, base64 = ''] = dataAddress.slice('data:'.length).split(';base64,');
  const src = URL.createObjectURL(new Blob([Uint8Array.fromBase64(base64)], { type }));
  const picture = Object.assign(el('img'), { alt: '', decoding: 'async', src });
  picture.onload = picture.onerror = () => URL.revokeObjectURL(src);
  return picture;
}

const drawRun = ({ x, b, i }: Run) => (b || i ? el(b ? 'b' : 'i', '', x) : x);

/** A table whose first rows decide the direction of its columns. Each cell has a direction of its own. */
function directedTable(rows: string[][], className = ''): HTMLElement {
  const frame = drawTable(rows, className);
  frame.dir = textDirection(cut(rows.slice(0, 5).flat().join(' '), DIRECTION_SAMPLE)) || 'ltr';
  return frame;
}

function directed(node: HTMLElement, text: string) {
  node.dir = textDirection(cut(text, DIRECTION_SAMPLE)) || 'auto';
  return node;
}
