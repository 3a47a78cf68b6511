// A shape is a row of pieces with gaps between them. As one regular expression a gap is tried again from every place
// where the piece before it fits, and a hostile text holds the app for minutes; here each piece is searched once.

/** What may not stand between two pieces. */
const BARRIERS = {
  line: '\n',
  pipeless: '\n|',
  stage: '\n|;',
  command: '\n|;&',
};
type Gap = keyof typeof BARRIERS;

export interface Shape {
  gap: Gap;
  pieces: RegExp[];
}

const within =
  (gap: Gap) =>
  (...pieces: RegExp[]): Shape => ({ gap, pieces: pieces.map(({ source }) => new RegExp(source, 'gi')) });

// The pieces come in this order, in any letter case. Each must itself be found in one pass over the text.
export const onOneLine = within('line');
export const beforeAnyPipe = within('pipeless');
export const inOneStage = within('stage');
export const inOneCommand = within('command');
export const anywhere = (piece: RegExp) => onOneLine(piece);

/** Answers for any number of shapes whether they occur in `text`. */
export function shapesIn(text: string): (shape: Shape) => boolean {
  const sections: Partial<Record<Gap, Uint32Array>> = {};
  return ({ gap, pieces }) => {
    const sectionAt = (sections[gap] ??= numberSections(text, BARRIERS[gap]));
    // By section, where the pieces so far end at the earliest. A piece may itself reach into the next section.
    let reached: Map<number | undefined, number> | undefined;
    for (const piece of pieces) {
      const ends = new Map<number | undefined, number>();
      for (const [start, end] of occurrences(piece, text)) {
        if (reached && (reached.get(sectionAt[start]) ?? Infinity) > start) continue;
        ends.set(sectionAt[end], Math.min(end, ends.get(sectionAt[end]) ?? end));
      }
      if (!ends.size) return false;
      reached = ends;
    }
    return true;
  };
}

/** For each position, how many barriers stand before it. */
function numberSections(text: string, barriers: string): Uint32Array {
  const sectionAt = new Uint32Array(text.length + 1);
  for (let position = 0, section = 0; position < text.length; position++) {
    if (barriers.includes(text.charAt(position))) section++;
    sectionAt[position + 1] = section;
  }
  return sectionAt;
}

/** Also those that overlap. */
function* occurrences(piece: RegExp, text: string): Generator<[start: number, end: number]> {
  piece.lastIndex = 0;
  for (let found = piece.exec(text); found; found = piece.exec(text)) {
    yield [found.index, found.index + found[0].length];
    piece.lastIndex = found.index + 1;
  }
}
