import jsQR from 'jsqr';
import { expect, test } from 'vitest';
import { MASKS, penalty } from './masks.ts';
import { qrMatrix } from './qr-matrix.ts';
import { dataCodewords } from './versions.ts';

const MODULE_PX = 4;
const QUIET = 4;

/** Decodes the symbol with an independent QR reader. */
function read(matrix: boolean[][]) {
  const side = (matrix.length + 2 * QUIET) * MODULE_PX;
  const pixels = new Uint8ClampedArray(side * side * 4).fill(255);
  for (let y = 0; y < side; y++)
    for (let x = 0; x < side; x++) {
      const [row, column] = [y, x].map((at) => Math.floor(at / MODULE_PX) - QUIET) as [number, number];
      if (matrix[row]?.[column]) pixels.fill(0, (y * side + x) * 4, (y * side + x) * 4 + 3);
    }
  const found = jsQR(pixels, side, side);
  return (
    found && { version: found.version, text: new TextDecoder().decode(Uint8Array.from(found.binaryData)) }
  );
}

const versions = Array.from({ length: 40 }, (_, index) => index + 1);

test(
  'a full symbol of each version is read back, and one byte more takes the next',
  { timeout: 60_000 },
  () => {
    for (const version of versions) {
      const text = Array.from({ length: dataCodewords(version) - (version < 10 ? 2 : 3) }, (_, at) =>
        String.fromCharCode(33 + ((at * 7 + version) % 90)),
      ).join('');
      expect(read(qrMatrix(text))).toEqual({ version, text });
      if (version < 40) expect(qrMatrix(`${text}!`)).toHaveLength(4 * version + 21);
    }
  },
);

test('the length counts in UTF-8, and one byte too many is refused', () => {
  expect(read(qrMatrix('מאפיית רחוב הזית'))?.text).toBe('מאפיית רחוב הזית');
  expect(qrMatrix('')).toHaveLength(21);
  expect(qrMatrix('x'.repeat(2331))).toHaveLength(177);
  for (const text of ['x'.repeat(2332), 'א'.repeat(1166)])
    expect(() => qrMatrix(text)).toThrow(/^too long for a QR code$/);
});

test('long runs, squares and too much of one colour count against a mask', () => {
  const light = Array.from({ length: 21 }, () => Array.from({ length: 21 }, () => false));
  expect(penalty(light)).toBe(42 * 19 + 400 * 3 + 100);
  const board = light.map((row, y) => row.map((_, x) => MASKS[0]!(x, y)));
  expect(penalty(board)).toBe(0);
});
