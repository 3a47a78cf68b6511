// The masks, which invert part of a QR code's squares (modules) so that scanners don't meet large areas of one colour.
import type { Matrix, Symbol } from './modules.ts';

export const MASKS: ((x: number, y: number) => boolean)[] = [
  (x, y) => (x + y) % 2 === 0,
  (_x, y) => y % 2 === 0,
  (x) => x % 3 === 0,
  (x, y) => (x + y) % 3 === 0,
  (x, y) => (Math.floor(x / 3) + Math.floor(y / 2)) % 2 === 0,
  (x, y) => ((x * y) % 2) + ((x * y) % 3) === 0,
  (x, y) => (((x * y) % 2) + ((x * y) % 3)) % 2 === 0,
  (x, y) => (((x + y) % 2) + ((x * y) % 3)) % 2 === 0,
];

export function applyMask({ dark, isFixed }: Symbol, index: number) {
  const isTurned = MASKS[index]!;
  for (const [y, row] of dark.entries())
    for (let x = 0; x < row.length; x++) if (!isFixed[y]![x] && isTurned(x, y)) row[x] = !row[x];
}

/** Rates a masked symbol, the lowest being the best, by long runs, squares and an uneven share of dark modules. */
export function penalty(dark: Matrix): number {
  const size = dark.length;
  let score = 0;
  let darkCount = 0;
  for (let line = 0; line < size; line++) {
    score += runs(size, (at) => dark[line]![at]!) + runs(size, (at) => dark[at]![line]!);
    for (let x = 0; x < size; x++) {
      const color = dark[line]![x];
      if (color) darkCount++;
      const below = dark[line + 1];
      if (
        below &&
        x + 1 < size &&
        color === dark[line]![x + 1] &&
        color === below[x] &&
        color === below[x + 1]
      )
        score += 3;
    }
  }
  const total = size * size;
  return score + 10 * Math.floor(Math.abs(20 * darkCount - 10 * total) / total);
}

function runs(size: number, colorAt: (at: number) => boolean): number {
  let score = 0;
  let length = 0;
  for (let at = 0; at < size; at++) {
    length = at && colorAt(at) === colorAt(at - 1) ? length + 1 : 1;
    if (length === 5) score += 3;
    else if (length > 5) score++;
  }
  return score;
}
