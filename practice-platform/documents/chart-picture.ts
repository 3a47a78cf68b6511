import { newPainting } from '../media/painting.ts';

const height = 180;
const bars = [62, 84, 75, 108, 131, 156, 118];

/** A PNG of a bar chart. */
export function chartPicture(): Buffer {
  const { box, png } = newPainting(560, height, 0xfbf2e3);
  for (const [at, bar] of bars.entries()) box(24 + at * 76, height - bar, 56, bar, 0xc98a3d);
  return png();
}
