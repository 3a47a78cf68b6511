// Clips with the requested shape and length: a picture for the prompt with a running clock, so that seeking is visible.
import { readFile, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { createHash } from 'node:crypto';
import { h264, madeFilm, source } from '../films/film-files.ts';
import { drawPicture } from '../media/drawn-pictures.ts';
import { sampleClip } from '../media/sample-clip.ts';

export interface ClipRequest {
  prompt: string;
  aspect: string;
  seconds: number;
  seed: number;
  inside?: Uint8Array;
}

/** Draws a clip for a prompt. Without an encoder it is a short clip that shows no clock. */
export async function drawClip({ prompt, aspect, seconds, seed, inside }: ClipRequest): Promise<Uint8Array> {
  const digest = createHash('sha1')
    .update(`${prompt} ${aspect} ${seconds} ${seed} ${inside?.length}`)
    .digest('hex');
  const args = async () => {
    const still = join(tmpdir(), `practice-video-${digest}.png`);
    const ratio = aspect === 'auto' ? '16:9' : aspect;
    await writeFile(still, await drawPicture({ ratio, headline: prompt.slice(0, 90), seed, inside }));
    const clock = "drawtext=text='%{pts\\:hms}':fontsize=22:fontcolor=white:borderw=2:x=16:y=h-38";
    return [
      ...['-loop', '1', '-framerate', '8', '-i', still],
      ...source('sine', `f=${180 + 20 * (seed % 8)}:r=44100`),
      ...['-vf', `scale=480:480:force_original_aspect_ratio=decrease:force_divisible_by=2,${clock}`],
      ...['-af', 'volume=0.04', '-t', String(seconds), '-g', '8'],
      ...h264,
      ...['-preset', 'ultrafast', '-movflags', '+faststart'],
    ];
  };
  try {
    return await readFile(await madeFilm(`video-${digest}.mp4`, args));
  } catch {
    return sampleClip();
  }
}
