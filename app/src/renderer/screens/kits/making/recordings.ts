// A recording that a voice is made from: how long it is, and which part of it counts.
export const SHORTEST_SAMPLE = 10;
export const LONGEST_SAMPLE = 180;

/** In seconds. */
export interface Segment {
  start: number;
  end: number;
}

/** `duration` is 0 while nobody knows it. */
export function isValidSegment({ start, end }: Segment, duration: number): boolean {
  const length = Math.round((end - start) * 1000) / 1000; // tenths don't subtract exactly
  return (
    start >= 0 &&
    length >= SHORTEST_SAMPLE &&
    length <= LONGEST_SAMPLE &&
    (!duration || end <= duration + 0.01)
  );
}

/** In seconds. Fails for what can't be played. A recording of a browser may not tell, and is then decoded. */
export async function lengthOf(player: HTMLAudioElement, file: Blob): Promise<number> {
  await new Promise<void>((resolve, reject) => {
    player.addEventListener('loadedmetadata', () => resolve(), { once: true });
    player.addEventListener('error', () => reject(new Error('unplayable')), { once: true });
  });
  if (Number.isFinite(player.duration)) return player.duration;
  const context = new OfflineAudioContext(1, 1, 8000);
  return (await context.decodeAudioData(await file.arrayBuffer())).duration;
}
