// A recording from which a voice is made: its length, and the part of it that is used.
export const SHORTEST_SAMPLE = 10;
export const LONGEST_SAMPLE = 180;

/** The part of a recording that is used, in seconds. */
export interface Segment {
  start: number;
  end: number;
}

/** Whether a segment can be used. `duration` is 0 while it is unknown. */
export function isValidSegment({ start, end }: Segment, duration: number): boolean {
  const length = Math.round((end - start) * 1000) / 1000; // subtracting tenths isn't exact
  return (
    start >= 0 &&
    length >= SHORTEST_SAMPLE &&
    length <= LONGEST_SAMPLE &&
    (!duration || end <= duration + 0.01)
  );
}

/** The length of a recording in seconds. Decodes a file that doesn't state it. Rejects for an unplayable file. */
export async function lengthOf(player: HTMLAudioElement, file: Blob): Promise<number> {
  await new Promise<void>((resolve, reject) => {
    player.addEventListener('loadedmetadata', () => resolve(), { once: true });
    player.addEventListener('error', () => reject(new Error('unplayable')), { once: true });
  });
  if (Number.isFinite(player.duration)) return player.duration;
  const context = new OfflineAudioContext(1, 1, 8000);
  return (await context.decodeAudioData(await file.arrayBuffer())).duration;
}
