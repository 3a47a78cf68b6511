// How much data each version (size) of a QR code holds, at error correction level M.

export const LAST_VERSION = 40;

// index 0 is unused, since versions start at 1
const ECC_PER_BLOCK = [
  0, 10, 16, 26, 18, 24, 16, 18, 22, 22, 26, 30, 22, 22, 24, 24, 28, 28, 26, 26, 26, 26, 28, 28, 28, 28, 28,
  28, 28, 28, 28, 28, 28, 28, 28, 28, 28, 28, 28, 28, 28,
];
const BLOCKS = [
  0, 1, 1, 1, 2, 2, 4, 4, 4, 5, 5, 5, 8, 9, 9, 10, 10, 11, 13, 14, 16, 17, 17, 18, 20, 21, 23, 25, 26, 28, 29,
  31, 33, 35, 37, 38, 40, 43, 45, 47, 49,
];

export const eccPerBlock = (version: number) => ECC_PER_BLOCK[version]!;
export const blockCount = (version: number) => BLOCKS[version]!;

export const sizeOf = (version: number) => 4 * version + 17;

const alignmentCount = (version: number) => (version < 2 ? 0 : Math.floor(version / 7) + 2);

/** The centres of the alignment patterns, the same for rows and columns. */
export function alignmentPositions(version: number): number[] {
  const count = alignmentCount(version);
  if (!count) return [];
  const step = version === 32 ? 26 : 2 * Math.ceil((4 * version + 4) / (2 * count - 2));
  const last = sizeOf(version) - 7;
  const rest = Array.from({ length: count - 1 }, (_, index) => last - index * step);
  return [6, ...rest.reverse()];
}

export function totalCodewords(version: number): number {
  let modules = (16 * version + 128) * version + 64;
  const count = alignmentCount(version);
  if (count) modules -= (25 * count - 10) * count - 55;
  if (version >= 7) modules -= 36;
  return Math.floor(modules / 8);
}

export const dataCodewords = (version: number) =>
  totalCodewords(version) - eccPerBlock(version) * blockCount(version);
