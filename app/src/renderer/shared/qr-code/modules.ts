// The modules (squares) of the symbol: the fixed patterns for orientation, then the data around them.
import { alignmentPositions, sizeOf } from './versions.ts';

/** Indexed by row, then column. */
export type Matrix = boolean[][];

export interface Symbol {
  dark: Matrix;
  /** Modules of a fixed pattern, which data and masks must not change. */
  isFixed: Matrix;
}

export function blankSymbol(version: number): Symbol {
  const size = sizeOf(version);
  const blank = (): Matrix => Array.from({ length: size }, () => Array.from({ length: size }, () => false));
  const symbol = { dark: blank(), isFixed: blank() };
  for (let at = 0; at < size; at++) {
    fix(symbol, 6, at, at % 2 === 0);
    fix(symbol, at, 6, at % 2 === 0);
  }
  for (const [x, y] of [
    [3, 3],
    [size - 4, 3],
    [3, size - 4],
  ] as const)
    drawRings(symbol, x, y, 4, [2, 4]); // the outermost ring is the light gap around the finder pattern
  const centers = alignmentPositions(version);
  const last = centers.length - 1;
  for (const [row, y] of centers.entries())
    for (const [column, x] of centers.entries()) {
      const isOnFinder = (!row && !column) || (!row && column === last) || (row === last && !column);
      if (!isOnFinder) drawRings(symbol, x, y, 2, [1]);
    }
  drawFormat(symbol, 0);
  if (version >= 7) drawVersion(symbol, version);
  return symbol;
}

/** Draws the format information (error correction level and mask) in its two places. */
export function drawFormat(symbol: Symbol, mask: number) {
  const size = symbol.dark.length;
  const bits = ((mask << 10) | checkBits(mask, 10, 0x537)) ^ 0x5412; // bits 00 stand for level M
  const isDark = (bit: number) => ((bits >> bit) & 1) === 1;
  for (let bit = 0; bit < 15; bit++) {
    const near = bit < 6 ? [8, bit] : bit < 8 ? [8, bit + 1] : bit === 8 ? [7, 8] : [14 - bit, 8];
    const far = bit < 8 ? [size - 1 - bit, 8] : [8, size - 15 + bit];
    for (const [x, y] of [near, far]) fix(symbol, x!, y!, isDark(bit));
  }
  fix(symbol, 8, size - 8, true);
}

function drawVersion(symbol: Symbol, version: number) {
  const edge = symbol.dark.length - 11;
  const bits = (version << 12) | checkBits(version, 12, 0x1f25);
  for (let bit = 0; bit < 18; bit++) {
    const [along, across] = [edge + (bit % 3), Math.floor(bit / 3)];
    const isDark = ((bits >> bit) & 1) === 1;
    fix(symbol, along, across, isDark);
    fix(symbol, across, along, isDark);
  }
}

/** The remainder of a polynomial division: `value`, shifted left by `length` bits, divided by `generator`. */
function checkBits(value: number, length: number, generator: number): number {
  let rest = value;
  for (let bit = 0; bit < length; bit++) rest = (rest << 1) ^ ((rest >> (length - 1)) * generator);
  return rest;
}

/** Places the data in columns of two from the right, up and down in turn. Remaining modules stay light. */
export function placeCodewords({ dark, isFixed }: Symbol, codewords: Uint8Array) {
  const size = dark.length;
  let at = 0;
  let goesUp = true;
  for (let right = size - 1; right > 0; right -= 2) {
    if (right === 6) right = 5; // skips the column of the timing pattern
    for (let step = 0; step < size; step++) {
      const y = goesUp ? size - 1 - step : step;
      for (const x of [right, right - 1]) {
        if (isFixed[y]![x] || at >= codewords.length * 8) continue;
        dark[y]![x] = ((codewords[at >> 3]! >> (7 - (at & 7))) & 1) === 1;
        at++;
      }
    }
    goesUp = !goesUp;
  }
}

function drawRings(symbol: Symbol, centerX: number, centerY: number, reach: number, light: number[]) {
  const size = symbol.dark.length;
  for (let y = Math.max(0, centerY - reach); y <= Math.min(size - 1, centerY + reach); y++)
    for (let x = Math.max(0, centerX - reach); x <= Math.min(size - 1, centerX + reach); x++)
      fix(symbol, x, y, !light.includes(Math.max(Math.abs(x - centerX), Math.abs(y - centerY))));
}

function fix({ dark, isFixed }: Symbol, x: number, y: number, isDark: boolean) {
  dark[y]![x] = isDark;
  isFixed[y]![x] = true;
}
