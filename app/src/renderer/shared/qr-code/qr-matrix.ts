// Turns a text into a QR code (ISO/IEC 18004, Model 2): byte mode, level M, in the smallest version that fits.
import { withErrorCorrection } from './error-correction.ts';
import { blankSymbol, drawFormat, placeCodewords, type Matrix } from './modules.ts';
import { applyMask, MASKS, penalty } from './masks.ts';
import { dataCodewords, LAST_VERSION } from './versions.ts';

/** Rows from the top; true is a dark module. Throws for more than 2,331 bytes of UTF-8. */
export function qrMatrix(text: string): Matrix {
  const bytes = new TextEncoder().encode(text);
  const version = smallestVersion(bytes.length);
  const symbol = blankSymbol(version);
  placeCodewords(symbol, withErrorCorrection(codewordsOf(bytes, version), version));

  const scores = MASKS.map((_mask, index) => {
    applyMask(symbol, index);
    drawFormat(symbol, index);
    const score = penalty(symbol.dark);
    applyMask(symbol, index); // applying a mask twice removes it
    return score;
  });
  const best = scores.indexOf(Math.min(...scores));
  applyMask(symbol, best);
  drawFormat(symbol, best);
  return symbol.dark;
}

/** The number of bits that hold the length of the text. */
const countBits = (version: number) => (version < 10 ? 8 : 16);

function smallestVersion(bytes: number): number {
  for (let version = 1; version <= LAST_VERSION; version++)
    if (4 + countBits(version) + 8 * bytes <= 8 * dataCodewords(version)) return version;
  throw new Error('too long for a QR code');
}

function codewordsOf(bytes: Uint8Array, version: number): Uint8Array {
  const codewords = new Uint8Array(dataCodewords(version));
  let at = 0;
  function write(value: number, length: number) {
    for (let bit = length - 1; bit >= 0; bit--, at++)
      codewords[at >> 3]! |= ((value >> bit) & 1) << (7 - (at & 7));
  }
  write(0b0100, 4);
  write(bytes.length, countBits(version));
  for (const byte of bytes) write(byte, 8);
  // the terminator and the padding bits are already zero
  const full = Math.ceil(Math.min(at + 4, codewords.length * 8) / 8);
  for (let index = full; index < codewords.length; index++)
    codewords[index] = (index - full) % 2 ? 0x11 : 0xec;
  return codewords;
}
