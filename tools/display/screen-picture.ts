// What a person would see: the X server's own pixels, with every window, menu and notice.
import { openX11Screens } from '../../app/src/shell/desktop/linux-screens.ts';
import type { Display } from '../../app/src/shell/desktop/x11.ts';
import type { Bounds } from '../../app/src/shell/types.ts';
import { pngFile } from '../../practice-platform/media/painting.ts';

const everything = { x: 0, y: 0, width: Infinity, height: Infinity };

export async function pictureOfScreen(display: Display, bounds: Bounds = everything): Promise<Buffer> {
  const [shot] = await openX11Screens(display).shoot([
    { id: '', primary: true, bounds, workArea: bounds, scale: 1 },
  ]);
  const bitmap = Buffer.from(shot!.bytes);
  const [width, height] = [bitmap.readInt32LE(18), -bitmap.readInt32LE(22)];
  const lines = Buffer.alloc((3 * width + 1) * height);
  let from = bitmap.readUInt32LE(10);
  for (let row = 0, to = 1; row < height; row++, to++) {
    for (let column = 0; column < width; column++, from += 4, to += 3) {
      lines.writeUIntBE(bitmap.readUIntLE(from, 3), to, 3);
    }
  }
  return pngFile(width, height, lines);
}
