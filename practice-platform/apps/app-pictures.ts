// Draws an app's screenshot and logo: one of a few typical pages, in the app's own colour.
import { newPainting, tint, type Painting } from '../media/painting.ts';

export interface AppLook {
  page: keyof typeof pages;
  color: number;
}

type Box = Painting['box'];

const WHITE = 0xffffff;
const INK = 0x30323a;
const FAINT = 0xd3d5db;

export function screenshot({ page, color }: AppLook): Buffer {
  const { box, png } = newPainting(640, 400, tint(color, 0.94));
  box(0, 0, 640, 48, WHITE);
  box(24, 13, 22, 22, color, 7);
  box(54, 20, 74, 8, INK, 4);
  for (const x of [380, 436, 492]) box(x, 21, 40, 6, FAINT, 3);
  box(552, 12, 64, 24, color, 12);
  pages[page](box, color);
  return png();
}

export function logo({ page, color }: AppLook): Buffer {
  const { box, png } = newPainting(96, 96, color);
  const roundCorner = Object.keys(pages).indexOf(page);
  times(4, (at) => {
    const shade = at === roundCorner % 4 ? WHITE : tint(color, 0.55);
    box(22 + (at % 2) * 28, 22 + (at >> 1) * 28, 24, 24, shade, (at + roundCorner) % 3 ? 5 : 12);
  });
  return png();
}

const pages = {
  shop(box: Box, color: number) {
    box(24, 68, 592, 124, color, 12);
    box(48, 96, 220, 16, WHITE, 8);
    box(48, 124, 160, 8, tint(color, 0.6), 4);
    box(48, 148, 84, 24, WHITE, 12);
    box(476, 82, 96, 96, tint(color, 0.35), 48);
    box(440, 126, 52, 52, tint(color, 0.7), 26);
    times(4, (at) => {
      const x = 24 + at * 152;
      box(x, 208, 136, 172, WHITE, 10);
      box(x + 8, 216, 120, 100, tint(color, 0.82), 6);
      box(x + 40, 238, 56, 56, tint(color, at * 0.15), at % 2 ? 14 : 28);
      twoLines(box, x + 12, 332, at);
    });
  },
  calendar(box: Box, color: number) {
    box(24, 68, 592, 312, WHITE, 12);
    times(6, (day) => {
      const x = 40 + day * 95;
      box(x + 24, 86, 36, 7, day === 2 ? color : FAINT, 3);
      times(4, (slot) => {
        if ((day * 5 + slot * 3) % 7 < 2) return;
        const y = 108 + slot * 64 + (day % 2) * 10;
        const isStrong = (day + slot) % 3 === 0;
        box(x, y, 85, 54, isStrong ? color : tint(color, 0.8), 7);
        box(x + 10, y + 12, 48, 7, isStrong ? WHITE : color, 3);
      });
    });
  },
  figures(box: Box, color: number) {
    times(3, (at) => {
      box(24 + at * 202, 68, 188, 76, WHITE, 10);
      box(42 + at * 202, 86, 64, 6, FAINT, 3);
      box(42 + at * 202, 106, 60 + at * 18, 18, at ? INK : color, 6);
    });
    box(24, 158, 592, 222, WHITE, 12);
    for (const [at, bar] of [54, 78, 66, 102, 90, 124, 110, 146, 132, 172].entries())
      box(52 + at * 55, 360 - bar, 38, bar, at === 9 ? color : tint(color, 0.55), 6);
  },
  board(box: Box, color: number) {
    for (const [column, cards] of [4, 2, 3].entries()) {
      const x = 24 + column * 202;
      box(x, 68, 188, 312, tint(color, 0.84), 12);
      box(x + 12, 84, 70, 8, color, 4);
      times(cards, (card) => {
        const y = 106 + card * 67;
        box(x + 10, y, 168, 58, WHITE, 8);
        twoLines(box, x + 22, y + 16, column + card);
        box(x + 144, y + 17, 24, 24, tint(color, card * 0.2), 12);
      });
    }
  },
  list(box: Box, color: number) {
    box(0, 48, 140, 352, color);
    times(5, (at) => box(22, 78 + at * 32, 90 - (at % 3) * 14, 8, at === 1 ? WHITE : tint(color, 0.5), 4));
    box(160, 68, 456, 312, WHITE, 12);
    times(6, (row) => {
      const y = 84 + row * 49;
      box(178, y, 32, 32, tint(color, 0.2 + (row % 3) * 0.25), 16);
      twoLines(box, 222, y + 4, row);
      box(400, y + 13, 70, 6, FAINT, 3);
      box(536, y + 6, 60, 20, row % 3 ? tint(color, 0.8) : color, 10);
    });
  },
};

/** Draws a bar for a name and a smaller one below it. `variety` changes their lengths. */
function twoLines(box: Box, x: number, y: number, variety: number) {
  box(x, y, 70 + (variety % 3) * 16, 8, INK, 4);
  box(x, y + 17, 44 + (variety % 4) * 12, 6, FAINT, 3);
}

function times(count: number, paint: (at: number) => void) {
  for (let at = 0; at < count; at++) paint(at);
}
