import { deflateSync } from 'node:zlib';
import { expect, it } from 'vitest';
import { readPng } from './png-pixels.ts';

const size = 5;

it('reads rows of every filter', () => {
  const rgba = Buffer.from(Array.from({ length: size * size * 4 }, (_, at) => (at * 73 + at * at) % 256));
  const argb = Buffer.alloc(rgba.length);
  for (let at = 0; at < rgba.length; at += 4) {
    argb.set([rgba[at + 3]!, rgba[at]!, rgba[at + 1]!, rgba[at + 2]!], at);
  }
  expect(readPng(png(rgba, 6))).toEqual({ width: size, height: size, argb });
});

it('refuses other kinds of picture', () => {
  expect(() => readPng(png(Buffer.alloc(size * size * 4), 2))).toThrow('8-bit RGBA');
});

/** Makes a PNG whose rows use the five filters in turn: row 0 as it is, row 1 as the difference to the left, … */
function png(rgba: Buffer, colours: number): Buffer {
  const length = 4 * size;
  const byte = (row: number, column: number) => (row < 0 || column < 0 ? 0 : rgba[row * length + column]!);
  const rows = Array.from({ length: size }, (_, filter) => {
    const bytes = Array.from({ length }, (_, column) => {
      const [left, up, corner] = [
        byte(filter, column - 4),
        byte(filter - 1, column),
        byte(filter - 1, column - 4),
      ];
      const distance = (guess: number) => Math.abs(left + up - corner - guess);
      const nearest = [left, up, corner].reduce((best, next) =>
        distance(next) < distance(best) ? next : best,
      );
      return byte(filter, column) - [0, left, up, Math.floor((left + up) / 2), nearest][filter]!;
    });
    return Buffer.from([filter, ...bytes]);
  });
  const head = Buffer.from([0, 0, 0, size, 0, 0, 0, size, 8, colours, 0, 0, 0]);
  const data = deflateSync(Buffer.concat(rows));
  const parts = [chunk('IHDR', head), chunk('IDAT', data.subarray(0, 20)), chunk('IDAT', data.subarray(20))];
  return Buffer.concat([Buffer.alloc(8), ...parts, chunk('IEND', Buffer.alloc(0))]);
}

function chunk(type: string, data: Buffer): Buffer {
  const length = Buffer.alloc(4);
  length.writeUInt32BE(data.length);
  return Buffer.concat([length, Buffer.from(type), data, Buffer.alloc(4)]);
}
