// Boxes on a page. Places and sizes are shares of the page from its top left corner, also in right-to-left languages.
import { fieldFacts } from '../../../../shared/contract-fields.ts';
import type { Box } from '../records.ts';

export const STEP = 0.005;
const SMALLEST = 0.01;

const clamp = (value: number, most: number, least = 0) => Math.max(least, Math.min(value, most));
/** Rounds off the tiny errors that many steps would add up to. */
const round = (value: number) => Math.round(value * 1e6) / 1e6;

/** The box of a new field. Its top left corner is where the owner pointed, unless the box would leave the page. */
export function placedBox(type: string, x: number, y: number): Box {
  const [width, height] = fieldFacts(type)?.box ?? [0.28, 0.07];
  return {
    x: round(Math.min(clamp(x, 1), 1 - width)),
    y: round(Math.min(clamp(y, 1), 1 - height)),
    width,
    height,
  };
}

export const moved = ({ x, y, width, height }: Box, dx: number, dy: number): Box => ({
  x: round(clamp(x + dx, Math.max(0, 1 - width))),
  y: round(clamp(y + dy, Math.max(0, 1 - height))),
  width,
  height,
});

export const resized = ({ x, y, width, height }: Box, dx: number, dy: number): Box => ({
  x,
  y,
  width: round(clamp(width + dx, 1 - x, SMALLEST)),
  height: round(clamp(height + dy, 1 - y, SMALLEST)),
});

/** The top of a field's copy, right below the field. */
export const below = ({ y, height }: Box) => round(Math.min(y + height + 0.01, 1 - height));

const percent = (share: number) => `${share * 100}%`;

/** The box's place as styles. With left and top, since logical sides would follow the direction of its text. */
export const styleOf = ({ x, y, width, height }: Box) => ({
  left: percent(x),
  top: percent(y),
  width: percent(width),
  height: percent(height),
});
