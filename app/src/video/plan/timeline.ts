/** Calculates which parts of the footage are kept and when each scene begins. All times are in seconds. */
import { round3 } from './values.ts';
import type { CaptionWord, TimeRange } from './video-plan.ts';

type Piece = [from: number, to: number];

/** Silences shorter than this aren't cut out, as the cut would only look like a jump. */
const SHORTEST_CUT = 0.1;

interface KeepOptions {
  duration: number;
  inPoint?: number;
  /** Where the kept part ends in the source, in seconds. Null means the end of the source. */
  outPoint?: number | null;
  cuts?: TimeRange[];
  silences?: TimeRange[];
  /** How many seconds of each silence are kept at its beginning and at its end. */
  keep?: number;
  minPiece?: number;
}

/** The parts between `start` and `end` that remain without the `remove` ranges, in order. */
export function subtractRanges(start: number, end: number, remove: TimeRange[]): Piece[] {
  let pieces: Piece[] = [[start, end]];
  for (const { from, to } of [...remove].sort((one, other) => one.from - other.from)) {
    pieces = pieces.flatMap(([a, b]): Piece[] => {
      if (to <= a || from >= b) return [[a, b]];
      return [...(from > a ? [[a, from] as Piece] : []), ...(to < b ? [[to, b] as Piece] : [])];
    });
  }
  return pieces;
}

export function keepSegments({
  duration,
  inPoint = 0,
  outPoint = null,
  cuts = [],
  silences = [],
  keep = 0.12,
  minPiece = 0.08,
}: KeepOptions): Piece[] {
  const end = Math.min(duration, outPoint ?? duration);
  if (end <= inPoint) return [];
  const quiet = silences
    .map(({ from, to }) => ({ from: from + keep, to: to - keep }))
    .filter(({ from, to }) => to - from >= SHORTEST_CUT);
  return subtractRanges(inPoint, end, [...cuts, ...quiet])
    .filter(([from, to]) => to - from >= minPiece)
    .map(([from, to]) => [round3(from), round3(to)]);
}

/** When each scene begins. `overlap` is the length of a transition. */
export function sceneStarts(durations: number[], overlap = 0): { starts: number[]; total: number } {
  let time = 0;
  const starts = durations.map((duration, index) => {
    const start = round3(time);
    time += duration - (index < durations.length - 1 ? overlap : 0);
    return start;
  });
  return { starts, total: round3(time) };
}

export const offsetWords = (words: CaptionWord[], offset: number): CaptionWord[] =>
  words.map((word) => ({ ...word, start: round3(word.start + offset), end: round3(word.end + offset) }));
