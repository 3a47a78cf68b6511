// How much of a request's text a card shows, and in which form. Nothing is ever dropped without saying so.
import type { DiffLine } from '../../shared/line-diff.ts';

/** Beyond this a page takes too long to draw; the beginning and the end are shown instead. */
const mostCharacters = 200_000;

export interface Ends<Piece> {
  beginning: Piece;
  /** In characters. With 0 the beginning is the whole. */
  leftOut: number;
  end: Piece;
}

export function endsOfText(text: string, most = mostCharacters): Ends<string> {
  if (text.length <= most) return { beginning: text, leftOut: 0, end: '' };
  const beginning = first(text, most / 2);
  const end = last(text, most / 2);
  return { beginning, leftOut: text.length - beginning.length - end.length, end };
}

/** A line counts with its line end. One that is too long by itself is cut like a text. */
export function endsOfLines<Line extends Pick<DiffLine, 'text'>>(
  lines: Line[],
  most = mostCharacters,
): Ends<Line[]> {
  const lengthOf = (some: Line[]) => some.reduce((sum, { text }) => sum + text.length + 1, 0);
  const whole = lengthOf(lines);
  if (whole <= most) return { beginning: lines, leftOut: 0, end: [] };

  function take(ordered: Line[], shorten: typeof first) {
    const taken: Line[] = [];
    let room = most / 2;
    for (const line of ordered) {
      if (room <= 0) break;
      taken.push({ ...line, text: shorten(line.text, room - 1) });
      room -= line.text.length + 1;
    }
    return taken;
  }
  const beginning = take(lines, first);
  const end = take(lines.toReversed(), last).reverse();
  return { beginning, leftOut: whole - lengthOf(beginning) - lengthOf(end), end };
}

// Neither keeps half a character.
const first = (text: string, count: number) => text.slice(0, count).replace(/[\ud800-\udbff]$/, '');
const last = (text: string, count: number) =>
  text.slice(Math.max(0, text.length - count)).replace(/^[\udc00-\udfff]/, '');
