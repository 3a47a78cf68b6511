import { crc32, deflateSync } from 'node:zlib';

const width = 560;
const height = 180;
const bars = [62, 84, 75, 108, 131, 156, 118];

/** A PNG of a bar chart. */
export function chartPicture(): Buffer {
  const lines = Buffer.alloc((width + 1) * height); // a line begins with its filter: none
  for (const [at, bar] of bars.entries()) {
    for (let y = height - bar; y < height; y++) {
      const start = y * (width + 1) + 24 + at * 76;
      lines.fill(1, start, start + 56);
    }
  }
  return Buffer.concat([
    Buffer.from('89504e470d0a1a0a', 'hex'),
    chunk('IHDR', Buffer.concat([number(width), number(height), Buffer.from([8, 3, 0, 0, 0])])),
    chunk('PLTE', Buffer.from('fbf2e3c98a3d', 'hex')),
    chunk('IDAT', deflateSync(lines)),
    chunk('IEND', Buffer.alloc(0)),
  ]);
}

function chunk(type: string, content: Buffer) {
  const named = Buffer.concat([Buffer.from(type), content]);
  return Buffer.concat([number(content.length), named, number(crc32(named))]);
}

function number(value: number) {
  const bytes = Buffer.alloc(4);
  bytes.writeUInt32BE(value);
  return bytes;
}
