import { newPainting, tint } from '../media/painting.ts';

const COLORS = [0xd9738f, 0xe0a13c, 0x6f9f6a, 0x7a86d0];

/** A cake; the last digit in the name decides the number of layers. */
export function cakePicture(name: string): Buffer {
  const layers = Number(/(\d)\D*$/.exec(name)?.[1] ?? 2) || 1;
  const color = COLORS[layers % COLORS.length]!;
  const { box, png } = newPainting(800, 500, tint(color, 0.8));
  box(180, 400, 440, 24, 0xffffff, 12);
  for (let layer = 0; layer < layers + 1; layer++) {
    const wide = 360 - layer * 64;
    box(400 - wide / 2, 330 - layer * 74, wide, 70, tint(color, layer * 0.18), 18);
    box(400 - wide / 2, 330 - layer * 74, wide, 18, 0xffffff, 9);
  }
  return png();
}
