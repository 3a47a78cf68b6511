// Decodes the app's own icons for the tray, which needs uncompressed pixels. Only for PNG files with 8-bit RGBA.
import { inflateSync } from 'node:zlib';

export interface Pixels {
  width: number;
  height: number;
  /** Four bytes for each pixel: alpha, red, green, blue. */
  argb: Buffer;
}

export function readPng(png: Buffer): Pixels {
  const width = png.readUInt32BE(16);
  const height = png.readUInt32BE(20);
  const [bits, colours, , , interlaced] = png.subarray(24, 29);
  if (bits !== 8 || colours !== 6 || interlaced)
    throw new Error('An icon must be a plain PNG with 8-bit RGBA');

  const parts: Buffer[] = [];
  for (let at = 8; at < png.length;) {
    const length = png.readUInt32BE(at);
    if (png.toString('latin1', at + 4, at + 8) === 'IDAT') parts.push(png.subarray(at + 8, at + 8 + length));
    at += length + 12;
  }
  const rgba = unfilter(inflateSync(Buffer.concat(parts)), 4 * width, height);

  const argb = Buffer.alloc(rgba.length);
  for (let at = 0; at < rgba.length; at += 4) {
    argb.writeUInt32BE(((rgba.readUInt32BE(at) >>> 8) | (rgba[at + 3]! << 24)) >>> 0, at);
  }
  return { width, height, argb };
}

/** Undoes the PNG filters. Each row begins with the number of its filter. */
function unfilter(data: Buffer, rowLength: number, rows: number): Buffer {
  const pixel = 4;
  const result = Buffer.alloc(rowLength * rows);
  for (let row = 0; row < rows; row++) {
    const filter = data[row * (rowLength + 1)];
    for (let column = 0; column < rowLength; column++) {
      const at = row * rowLength + column;
      const left = column < pixel ? 0 : result[at - pixel]!;
      const up = row === 0 ? 0 : result[at - rowLength]!;
      const corner = column < pixel || row === 0 ? 0 : result[at - rowLength - pixel]!;
      const guess = [0, left, up, (left + up) >> 1, nearest(left, up, corner)][filter!]!;
      result[at] = data[at + row + 1]! + guess;
    }
  }
  return result;
}

function nearest(left: number, up: number, corner: number): number {
  const [byLeft, byUp, byCorner] = [up - corner, left - corner, left + up - 2 * corner].map(Math.abs) as [
    number,
    number,
    number,
  ];
  if (byLeft <= byUp && byLeft <= byCorner) return left;
  return byUp <= byCorner ? up : corner;
}
