// Draws pictures from rounded boxes, as PNG files.
import { crc32, deflateSync } from 'node:zlib';

export type Painting = ReturnType<typeof newPainting>;

/** Begins a picture that is filled with the color `ground`. Colors are written as 0xrrggbb. */
export function newPainting(width: number, height: number, ground: number) {
  const stride = width * 3 + 1; // each line starts with a byte for its filter, 0 for none
  const lines = Buffer.alloc(stride * height);

  /** A `radius` of half the side makes a circle. */
  function box(x: number, y: number, wide: number, high: number, color: number, radius = 0) {
    const parts = partsOf(color);
    for (let row = Math.max(0, y); row < Math.min(height, y + high); row++) {
      const intoCornerY = Math.abs(row + 0.5 - y - high / 2) - (high / 2 - radius);
      for (let column = Math.max(0, x); column < Math.min(width, x + wide); column++) {
        const intoCornerX = Math.abs(column + 0.5 - x - wide / 2) - (wide / 2 - radius);
        const inCorner = intoCornerX > 0 && intoCornerY > 0;
        const cover = inCorner ? Math.min(1, radius + 0.5 - Math.hypot(intoCornerX, intoCornerY)) : 1;
        if (cover <= 0) continue;
        for (let part = 0, at = row * stride + 1 + column * 3; part < 3; part++, at++)
          lines[at] = Math.round(lines[at]! * (1 - cover) + parts[part]! * cover);
      }
    }
  }

  box(0, 0, width, height, ground);
  return { box, png: () => pngFile(width, height, lines) };
}

/** Makes a PNG file. Each line in `lines` has a byte for its filter, then red, green and blue of each pixel. */
export const pngFile = (width: number, height: number, lines: Buffer) =>
  Buffer.concat([
    Buffer.from('89504e470d0a1a0a', 'hex'),
    chunk('IHDR', Buffer.concat([number(width), number(height), Buffer.from([8, 2, 0, 0, 0])])),
    chunk('IDAT', deflateSync(lines)),
    chunk('IEND', Buffer.alloc(0)),
  ]);

/** Mixes the color with this share of white. */
export const tint = (color: number, white: number) =>
  partsOf(color).reduce((mixed, part) => (mixed << 8) | Math.round(part + (255 - part) * white), 0);

const partsOf = (color: number) => [color >> 16, (color >> 8) & 255, color & 255];

function chunk(type: string, content: Buffer) {
  const named = Buffer.concat([Buffer.from(type), content]);
  return Buffer.concat([number(content.length), named, number(crc32(named))]);
}

function number(value: number) {
  const bytes = Buffer.alloc(4);
  bytes.writeUInt32BE(value);
  return bytes;
}
