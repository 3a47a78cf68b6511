// The recording that a voice is made from: how long it is, and which part of it counts.
import type { Segment } from './studio.ts';

export const LARGEST_SAMPLE = 50_000_000;
export const SHORTEST = 10;
export const LONGEST = 180;

export function isValidSegment({ start, end }: Segment, duration: number): boolean {
  const length = end - start;
  return start >= 0 && length >= SHORTEST && length <= LONGEST && end <= duration + 0.01;
}

/** In seconds. Fails for what can't be played. A recording of a browser may not tell, and is then decoded. */
export async function lengthOf(player: HTMLAudioElement, file: Blob): Promise<number> {
  await new Promise<void>((resolve, reject) => {
    player.onloadedmetadata = () => resolve();
    player.onerror = () => reject(new Error('unplayable'));
  });
  if (Number.isFinite(player.duration)) return player.duration;
  const context = new OfflineAudioContext(1, 1, 8000);
  return (await context.decodeAudioData(await file.arrayBuffer())).duration;
}

/** "voice." with the ending of what the recorder makes. */
export const recordingName = (type: string) =>
  `voice.${type.includes('mp4') ? 'm4a' : type.includes('ogg') ? 'ogg' : 'webm'}`;
