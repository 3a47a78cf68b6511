// Blocks become paper. Every text goes in as text, so nothing in a document can run.
import { cut } from '../../../shared/cut.ts';
import type { Block, DocumentContent, Run } from '../../../shared/document-blocks.ts';
import { el } from '../../shared/element.ts';
import { markdownView } from '../../shared/markdown/draw.ts';
import { textDirection } from '../../shared/markdown/text-direction.ts';

const TILE = { blocks: 14, rows: 12, cells: 6 };
/** Markdown is drawn in one go. Blank lines count. */
const MARKDOWN_LINES = { paper: 3000, tile: 40 };
/** A long document is drawn in turns of this length, and the window answers between them. */
const TURN_MS = 12;
/** So much of a text decides which way it runs. */
const DIRECTION_SAMPLE = 1000;

export function documentPaper({ kind, blocks, text = '' }: DocumentContent, small: boolean): HTMLElement {
  const paper = el('article', `doc-paper k-${kind}`);
  if (kind === 'md') {
    const lines = text.split('\n', small ? MARKDOWN_LINES.tile : MARKDOWN_LINES.paper);
    markdownView(paper).show(lines.join('\n'));
  } else {
    void drawInTurns(paper, small ? blocks.slice(0, TILE.blocks).map(forTile) : blocks);
  }
  return paper;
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
  return { ...block, rows: block.rows.slice(0, TILE.rows).map((row) => row.slice(0, TILE.cells)) };
}

function drawBlock(block: Block): HTMLElement {
  switch (block.t) {
    case 'table':
      return drawTable(block.rows);
    case 'sheet': {
      const sheet = el('section', 'doc-sheet');
      const table = drawTable(block.rows, 'grid');
      sheet.dir = table.dir;
      if (block.name) sheet.append(directed(el('h3', '', block.name), block.name));
      sheet.append(table);
      return sheet;
    }
    case 'slide': {
      const slide = el('section', 'doc-slide');
      slide.append(...block.items.map(drawBlock));
      return slide;
    }
    case 'img':
      return Object.assign(el('img'), { alt: '', loading: 'lazy', decoding: 'async', src: block.src });
    default: {
      const paragraph = block.t === 'li' ? el('p', 'doc-li') : el(block.t);
      paragraph.append(...block.runs.map(drawRun));
      paragraph.style.setProperty('--letters', String(paragraph.textContent.length));
      return directed(paragraph, paragraph.textContent);
    }
  }
}

const drawRun = ({ x, b, i }: Run) => (b || i ? el(b ? 'b' : 'i', '', x) : x);

/** The columns run the way of the table's first rows; each cell reads its own way. */
function drawTable(rows: string[][], className = ''): HTMLElement {
  const columns = Math.max(0, ...rows.map((row) => row.length));
  const table = el('table', className);
  for (const [at, cells] of rows.entries()) {
    const row = table.appendChild(el('tr'));
    for (let column = 0; column < columns; column++) {
      row.append(el(at ? 'td' : 'th', '', cells[column]));
    }
  }
  const frame = el('div', 'doc-table');
  frame.append(table);
  frame.dir = textDirection(cut(rows.slice(0, 5).flat().join(' '), DIRECTION_SAMPLE)) || 'ltr';
  return frame;
}

function directed(node: HTMLElement, text: string) {
  node.dir = textDirection(cut(text, DIRECTION_SAMPLE)) || 'auto';
  return node;
}
