// Shortens the content of a document: a small file can contain endless cells, which would freeze the window.
import { shortened } from '../../shared/cut.ts';
import type { Block, Run } from '../../shared/document-blocks.ts';
import {
  LEAST_CELL,
  MAX_CELL,
  MAX_DRAWN,
  MAX_DRAWN_AT_ONCE,
  MAX_DRAWN_BLOCKS,
  MAX_PARAGRAPH,
  MAX_TABLE_COLS,
} from './limits.ts';

type Weight = typeof MAX_DRAWN;

/** The blocks up to the first that the window can't draw. */
export function drawable(read: Block[]): Block[] {
  const blocks = read.slice(0, MAX_DRAWN_BLOCKS).map(shortenedBlock);
  const left = { ...MAX_DRAWN };
  const tooMuch = blocks.findIndex((block) => {
    const weight = weightOf(block);
    if (exceeds(weight, MAX_DRAWN_AT_ONCE) || exceeds(weight, left)) return true;
    left.characters -= weight.characters;
    left.pieces -= weight.pieces;
    return false;
  });
  return tooMuch < 0 ? blocks : blocks.slice(0, tooMuch);
}

function shortenedBlock(block: Block): Block {
  if ('items' in block)
    return { ...block, items: block.items.slice(0, MAX_DRAWN_BLOCKS).map(shortenedBlock) };
  if ('rows' in block) return { ...block, rows: block.rows.map(shortenedRow) };
  if (!('runs' in block)) return block;
  const runs: Run[] = [];
  let room = MAX_PARAGRAPH;
  for (const run of block.runs) {
    runs.push({ ...run, x: shortened(run.x, room) });
    room -= run.x.length;
    if (room < 0) break;
  }
  return { ...block, runs };
}

function shortenedRow(row: string[]): string[] {
  let room = MAX_PARAGRAPH;
  return row.slice(0, MAX_TABLE_COLS).map((cell) => {
    const kept = shortened(cell, Math.max(LEAST_CELL, Math.min(MAX_CELL, room)));
    room -= kept.length;
    return kept;
  });
}

const exceeds = (weight: Weight, most: Weight) =>
  weight.characters > most.characters || weight.pieces > most.pieces;

function weightOf(block: Block): Weight {
  switch (block.t) {
    case 'img':
      // the size of pictures is limited in `pictures.ts`
      return { characters: 0, pieces: 1 };
    case 'slide': {
      const items = block.items.map(weightOf);
      return { characters: sum(items, (item) => item.characters), pieces: sum(items, (item) => item.pieces) };
    }
    case 'table':
    case 'sheet': {
      const { rows } = block;
      const name = block.t === 'sheet' ? block.name : '';
      // short rows are drawn with empty cells at the end
      const columns = Math.max(1, ...rows.map((row) => row.length));
      return {
        characters: name.length + sum(rows.flat(), (cell) => cell.length),
        pieces: rows.length * columns,
      };
    }
    default:
      return { characters: sum(block.runs, (run) => run.x.length), pieces: block.runs.length };
  }
}

const sum = <Item>(items: Item[], count: (item: Item) => number) =>
  items.reduce((total, item) => total + count(item), 0);
