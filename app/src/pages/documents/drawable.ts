// A small file can hold one endless paragraph, or one long text in every cell. The window must never be handed that.
import type { Block } from '../../shared/document-blocks.ts';
import { MAX_DRAWN, MAX_DRAWN_AT_ONCE } from './limits.ts';

type Weight = typeof MAX_DRAWN;

/** The blocks up to the first that is too much. */
export function drawable(blocks: Block[]): Block[] {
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

const exceeds = (weight: Weight, most: Weight) =>
  weight.characters > most.characters || weight.pieces > most.pieces;

function weightOf(block: Block): Weight {
  switch (block.t) {
    case 'img':
      return { characters: 0, pieces: 1 }; // pictures have a budget of their own
    case 'slide': {
      const items = block.items.map(weightOf);
      return { characters: sum(items, (item) => item.characters), pieces: sum(items, (item) => item.pieces) };
    }
    case 'table':
    case 'sheet': {
      const { rows } = block;
      const name = block.t === 'sheet' ? block.name : '';
      const columns = Math.max(1, ...rows.map((row) => row.length)); // short rows are drawn padded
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
