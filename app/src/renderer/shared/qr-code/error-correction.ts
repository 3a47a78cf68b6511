// Reed-Solomon codes over GF(2^8) for each block of a QR code's data, and the order of the codewords in the QR code.
import { blockCount, eccPerBlock, totalCodewords } from './versions.ts';

/** The data codewords, then the error correction codewords, each interleaved across all blocks. */
export function withErrorCorrection(data: Uint8Array, version: number): Uint8Array {
  const [total, count, ecc] = [totalCodewords(version), blockCount(version), eccPerBlock(version)];
  const shortBlocks = count - (total % count);
  const shortData = Math.floor(total / count) - ecc;
  const generator = generatorOf(ecc);
  let from = 0;
  const blocks = Array.from({ length: count }, (_, index) => {
    const own = data.subarray(from, (from += shortData + (index < shortBlocks ? 0 : 1)));
    return { own, check: remainder(own, generator) };
  });

  const woven: number[] = [];
  for (let column = 0; column <= shortData; column++)
    for (const { own } of blocks) if (column < own.length) woven.push(own[column]!);
  for (let column = 0; column < ecc; column++) for (const { check } of blocks) woven.push(check[column]!);
  return Uint8Array.from(woven);
}

function multiply(one: number, other: number): number {
  let product = 0;
  for (let bit = 7; bit >= 0; bit--) {
    product = (product << 1) ^ ((product >> 7) * 0x11d);
    if ((other >> bit) & 1) product ^= one;
  }
  return product;
}

/** The generator polynomial: its roots are the first powers of 2. The leading coefficient, always 1, is left out. */
function generatorOf(degree: number): number[] {
  const factors = Array.from({ length: degree }, () => 0);
  factors[degree - 1] = 1;
  let root = 1;
  for (let index = 0; index < degree; index++) {
    for (let at = 0; at < degree; at++) factors[at] = multiply(factors[at]!, root) ^ (factors[at + 1] ?? 0);
    root = multiply(root, 2);
  }
  return factors;
}

function remainder(data: Uint8Array, generator: number[]): number[] {
  const rest = generator.map(() => 0);
  for (const byte of data) {
    const factor = byte ^ rest.shift()!;
    rest.push(0);
    for (const [at, coefficient] of generator.entries()) rest[at]! ^= multiply(coefficient, factor);
  }
  return rest;
}
