// Searches a text for several pieces in a row with anything between them. A single regular expression for all pieces
// could take minutes on a malicious text, so each piece is searched for by itself.

/** The characters that may not occur between two pieces, for each kind of gap. */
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

// A shape occurs in a text if its patterns match in this order, in any letter case, and no barrier is between them.
// Searching for one pattern must take linear time.
export const onOneLine = within('line');
export const beforeAnyPipe = within('pipeless');
export const inOneStage = within('stage');
export const inOneCommand = within('command');
export const anywhere = (piece: RegExp) => onOneLine(piece);

/** Returns a function that tells whether a shape occurs in `text`. */
export function shapesIn(text: string): (shape: Shape) => boolean {
  const sections: Partial<Record<Gap, Uint32Array>> = {};
  return ({ gap, pieces }) => {
    const sectionAt = (sections[gap] ??= numberSections(text, BARRIERS[gap]));
    // For each section (the text between two barriers), the first position where the next piece may begin. Undefined at
    // first: the first piece may begin anywhere.
    let reached: Map<number | undefined, number> | undefined;
    for (const piece of pieces) {
      const ends = new Map<number | undefined, number>();
      for (const [start, end] of occurrences(piece, text)) {
        if (reached && (reached.get(sectionAt[start]) ?? Infinity) > start) continue;
        // a piece can itself contain a barrier and so end in a later section than its start
        ends.set(sectionAt[end], Math.min(end, ends.get(sectionAt[end]) ?? end));
      }
      if (!ends.size) return false;
      reached = ends;
    }
    return true;
  };
}

/** For each position in the text, how many of the characters in `barriers` come before it. */
function numberSections(text: string, barriers: string): Uint32Array {
  const sectionAt = new Uint32Array(text.length + 1);
  for (let position = 0, section = 0; position < text.length; position++) {
    if (barriers.includes(text.charAt(position))) section++;
    sectionAt[position + 1] = section;
  }
  return sectionAt;
}

/** All matches of a piece, including overlapping ones. */
function* occurrences(piece: RegExp, text: string): Generator<[start: number, end: number]> {
  piece.lastIndex = 0;
  for (let found = piece.exec(text); found; found = piece.exec(text)) {
    yield [found.index, found.index + found[0].length];
    piece.lastIndex = found.index + 1;
  }
}
