// Pictures and clips for the content that the social hub has at the start. A clip shows a running clock for 20 seconds,
// to make seeking visible.
import { writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { h264, madeFilm, source } from '../films/film-files.ts';
import { newPainting, tint } from '../media/painting.ts';
import { sampleClip } from '../media/sample-clip.ts';

const walls = [0xf1d9b5, 0xcfe0d2, 0xd9d2ea, 0xf3cfc4, 0xcbdcea, 0xe9e2c8];
const crusts = [0xb8702f, 0x8a4f23, 0xd59a4a, 0x6f4426, 0xc58345];

const painted = new Map<string, Buffer>();

/** Loaves on a table, upright or wide. The same number always gives the same picture. */
export function breadPicture(seed: number, isWide = false): Buffer {
  const name = `${seed}${isWide ? ' wide' : ''}`;
  const known = painted.get(name) ?? paint(seed, isWide);
  painted.set(name, known);
  return known;
}

function paint(seed: number, isWide: boolean) {
  const [width, height] = isWide ? [480, 360] : [360, 480];
  const wall = walls[seed % walls.length]!;
  const { box, png } = newPainting(width, height, wall);
  const table = Math.round(height * 0.6);
  box(width - 118, 24, 88, 96, tint(wall, 0.6), 12); // a window
  box(width - 76, 24, 4, 96, wall);
  box(0, table, width, height - table, tint(0x7a5a3c, 0.15 + (seed % 3) * 0.12));
  const loaves = 1 + (seed % 3);
  for (let at = 0; at < loaves; at++) {
    const crust = crusts[(seed + at * 2) % crusts.length]!;
    const wide = Math.round((width * 0.78) / loaves);
    const high = Math.round(Math.min(wide * 0.8, height * 0.32));
    const [x, y] = [Math.round(width * 0.11) + at * wide, table + 26 - high];
    box(x + 4, y + high - 10, wide - 12, 20, 0x4a3626, 10);
    box(x, y, wide - 8, high, crust, Math.round(high / 2.2));
    for (let slash = 0; slash < 3; slash++)
      box(
        x + Math.round(((slash + 0.7) * wide) / 4),
        y + 14,
        7,
        Math.round(high * 0.5),
        tint(crust, 0.55),
        3,
      );
  }
  return png();
}

/** Length in seconds of a clip that is too long for a reel. */
export const LONG_CLIP = 95;

/** The picture drawn for `seed` as a clip, with a running clock. Without an encoder it is short and has no clock. */
export async function clockClip(seed: number, seconds = 20): Promise<string | Buffer> {
  const clock = "drawtext=text='%{pts\\:hms}':fontsize=40:fontcolor=white:borderw=3:x=(w-text_w)/2:y=56";
  const args = async () => {
    const still = join(tmpdir(), `practice-clip-${process.pid}-${seed}-${seconds}.png`);
    await writeFile(still, breadPicture(seed));
    return [
      ...['-loop', '1', '-framerate', '12', '-i', still],
      ...source('sine', `f=${200 + 20 * seed}:r=48000`),
      ...[
        '-vf',
        clock,
        '-af',
        'volume=0.05',
        '-t',
        String(seconds),
        '-g',
        '12',
        ...h264,
        '-preset',
        'ultrafast',
        '-movflags',
        '+faststart',
      ],
    ];
  };
  return madeFilm(`bread-${seed}${seconds === 20 ? '' : `-${seconds}`}.mp4`, args).catch(() => sampleClip());
}
