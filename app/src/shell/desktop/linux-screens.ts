// Finds the mouse position and takes pictures of the displays: by X11, or on Wayland by the desktop portal.
import { readFile, rm } from 'node:fs/promises';
import type { Bounds, ScreenDisplay } from '../types.ts';
import type { Portal } from './portal.ts';
import type { Shot, SystemScreens } from './services.ts';
import { ask, type Display } from './x11.ts';

const stripHeight = 128;

export function openX11Screens(display: Display): SystemScreens {
  const { X, root } = display;
  return {
    async cursor() {
      const place = await ask<{ rootX: number; rootY: number }>((answer) => X.QueryPointer(root, answer));
      return { x: place.rootX, y: place.rootY };
    },
    shoot: (displays) =>
      Promise.all(
        displays.map(async (one) => ({ displayId: one.id, bytes: await readPixels(display, one) })),
      ),
  };
}

async function readPixels({ X, root }: Display, { bounds, scale }: ScreenDisplay): Promise<Buffer> {
  const all = await ask<{ width: number; height: number }>((answer) => X.GetGeometry(root, answer));
  const [x, y] = [Math.round(bounds.x * scale), Math.round(bounds.y * scale)];
  // the area is cut at the screen's edge: after rounding it may be too large, which the server refuses
  const width = Math.min(Math.round(bounds.width * scale), all.width - x);
  const height = Math.min(Math.round(bounds.height * scale), all.height - y);
  const header = bitmapHeader(width, height);
  const bitmap = Buffer.allocUnsafe(header.length + 4 * width * height);
  let filled = header.copy(bitmap);
  const [wholePixels, everyBit] = [2, 0xffffffff];
  // the picture is read in strips, since a large screen in one answer would block this process
  for (let row = 0; row < height; row += stripHeight) {
    const rows = Math.min(stripHeight, height - row);
    const { depth, data } = await ask<{ depth: number; data: Buffer }>((answer) =>
      X.GetImage(wholePixels, root, x, y + row, width, rows, everyBit, answer),
    );
    if (depth !== 24 && depth !== 32) throw new Error(`A screen of ${depth} bits a pixel can't be pictured`);
    filled += data.copy(bitmap, filled);
  }
  return bitmap;
}

/** The header of a BMP file. Its pixels have the same format as those of the X server. */
function bitmapHeader(width: number, height: number): Buffer {
  const header = Buffer.alloc(54);
  header.write('BM');
  header.writeUInt32LE(header.length + 4 * width * height, 2);
  header.writeUInt32LE(header.length, 10); // where the pixels begin
  header.writeUInt32LE(40, 14); // the length of the rest of the header
  header.writeInt32LE(width, 18);
  header.writeInt32LE(-height, 22); // negative, because the rows begin at the top
  header.writeUInt16LE(1, 26); // the number of colour planes
  header.writeUInt16LE(32, 28); // the bits of a pixel
  return header;
}

/** The screens on Wayland. There the X server can't tell the mouse position, and pictures need the desktop portal. */
export function openWaylandScreens(portal: Portal): SystemScreens {
  return {
    cursor: async () => null,
    async shoot(displays): Promise<Shot[]> {
      const file = await portal.screenshot();
      if (!file) return [];
      const bytes = await readFile(file).finally(() => rm(file, { force: true }));
      const all = displays.map(({ bounds }) => bounds);
      return displays.map(({ id, bounds }) => ({ displayId: id, bytes, part: shareOf(bounds, all) }));
    },
  };
}

function shareOf(one: Bounds, all: Bounds[]): Bounds {
  const left = Math.min(...all.map(({ x }) => x));
  const top = Math.min(...all.map(({ y }) => y));
  const width = Math.max(...all.map(({ x, width }) => x + width)) - left;
  const height = Math.max(...all.map(({ y, height }) => y + height)) - top;
  return {
    x: (one.x - left) / width,
    y: (one.y - top) / height,
    width: one.width / width,
    height: one.height / height,
  };
}
