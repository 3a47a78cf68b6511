// Replaces the platform's speech recognition: spreads a given text over the parts of a file that have sound.
import { execFile } from 'node:child_process';
import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { sentences } from './film-files.ts';

type Word = [text: string, start: number, end: number];

export async function heardWords(sound: Buffer, text = sentences.join(' ')): Promise<Word[]> {
  const stretches = await soundIn(sound);
  const words = text.split(/\s+/).filter(Boolean);
  const whole = stretches.reduce((sum, [from, to]) => sum + to - from, 0);
  /** The time at which this many seconds of sound have been heard. */
  const momentAt = (heard: number, isEnd: boolean) => {
    let left = heard;
    for (const [from, to] of stretches) {
      if (left < to - from || (isEnd && left <= to - from + 1e-6)) return from + left;
      left -= to - from;
    }
    return stretches.at(-1)?.[1] ?? 0;
  };
  return words.map((word, index) => [
    word,
    momentAt((index * whole) / words.length, false),
    momentAt(((index + 1) * whole) / words.length, true),
  ]);
}

async function soundIn(sound: Buffer): Promise<[from: number, to: number][]> {
  const folder = await mkdtemp(join(tmpdir(), 'heard-'));
  try {
    const file = join(folder, 'speech.mp3');
    await writeFile(file, sound);
    const detect = ['-i', file, '-af', 'silencedetect=noise=-35dB:d=0.3', '-f', 'null', '-'];
    const { stderr } = await promisify(execFile)('ffmpeg', ['-hide_banner', '-nostdin', ...detect]);
    const all = (pattern: RegExp) => [...stderr.matchAll(pattern)].map(([, seconds]) => Number(seconds));
    const [, hours = 0, minutes = 0, seconds = 0] =
      /Duration: (\d+):(\d+):([\d.]+)/.exec(stderr)?.map(Number) ?? [];
    const ends = [...all(/silence_start: (-?[\d.]+)/g), hours * 3600 + minutes * 60 + seconds];
    const starts = [0, ...all(/silence_end: ([\d.]+)/g)];
    return starts
      .map((from, index): [number, number] => [from, ends[index] ?? from])
      .filter(([from, to]) => to - from > 0.05);
  } finally {
    await rm(folder, { recursive: true });
  }
}
