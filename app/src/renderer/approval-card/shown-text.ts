// How a request's text is shown. Nothing is left out: long runs of blanks are replaced by their number, and a long text
// shows its beginning and end, with a button for the middle.
import type { Unsent } from '../../shared/records/approval.ts';
import { withUnseenSpelled } from '../../shared/unseen-marks.ts';
import { el } from '../shared/element.ts';
import { formatNumber } from '../words/figures.ts';
import { tf, type WordKey } from '../words/lookup.ts';

/** About as many characters as fit in a row of the narrowest card. */
export const charactersInARow = 46;
/** Characters shown per click; more would take the page too long to draw. */
const mostAtOnce = 200_000;

/**
 * A long run of blanks is replaced by one of these characters, the number of blanks and `markEnd`. An agent can't fake
 * that: these characters are spelled out when they are in the agent's text.
 */
const marks: Record<string, WordKey> = { '\ue000': 'perm_blank_lines', '\ue001': 'perm_blanks' };
const markEnd = '\ue002';

export type Draw = (text: string) => (Node | string)[];

/** The middle of a long text, which the page fetches only when it is needed. */
export interface Missing extends Unsent {
  load(from: number): Promise<string>;
}

/** Shows what fits into `rows` rows and a button for the rest. `rows` is approximate. */
export function fittingText(text: string, rows: number, draw: Draw, missing?: Missing): (Node | string)[] {
  const drawn = (part: string) => withMarks(part, draw);
  if (missing) return fittingEnds(text, rows, drawn, missing);
  const { beginning, rest, end } = endsOfText(readable(text), rows);
  if (!rest) return drawn(beginning);

  const more = (left: string): HTMLElement =>
    restButton(left.length, 'perm_show_rest', () => {
      const { next, after } = nextPart(left);
      return [...drawn(next), ...(after ? [more(after)] : [])];
    });
  return [...drawn(beginning), more(rest), ...drawn(end)];
}

/** Like `fittingText`, for a text whose middle is fetched piece by piece. */
function fittingEnds(
  text: string,
  rows: number,
  drawn: (part: string) => (Node | string)[],
  { from, to, load }: Missing,
): (Node | string)[] {
  const first = endsOfText(readable(text.slice(0, from)), rows);
  const last = endsOfText(readable(text.slice(from)), rows);
  const beforeEnd = last.rest ? last.beginning + last.rest : '';

  const more = (left: string, at: number): HTMLElement =>
    restButton(left.length + to - at + beforeEnd.length, 'perm_show_rest', async () => {
      const piece = left ? '' : (await load(at)).slice(0, to - at);
      if (!left && !piece) return [more(left, at)]; // nothing to fetch: the request is no longer open
      const { next, after } = nextPart(left || readable(piece));
      const reached = at + piece.length;
      return [...drawn(next), ...(after || reached < to ? [more(after, reached)] : drawn(beforeEnd))];
    });
  return [
    ...drawn(first.beginning),
    more(first.rest + first.end, from),
    ...drawn(last.rest ? last.end : last.beginning),
  ];
}

function nextPart(left: string) {
  const next = left.slice(0, wholeUpTo(left, mostAtOnce));
  return { next, after: left.slice(next.length) };
}

/** The whole text, with unseen characters spelled out: for names and patterns. */
export const readableNodes = (text: string, draw: Draw) => withMarks(readable(text), draw);

/** A button for hidden text: `count` characters or lines. A press replaces the button by what `uncover` returns. */
export function restButton(
  count: number,
  words: WordKey,
  uncover: () => (Node | string)[] | Promise<(Node | string)[]>,
): HTMLButtonElement {
  const button = el('button', 'ask-rest', () => tf(words, { n: formatNumber(count) }));
  button.type = 'button';
  button.onclick = () => {
    const scroller = button.closest<HTMLElement>('.ask-scroll');
    scroller?.classList.add('whole');
    scroller?.focus({ preventScroll: true });
    const uncovered = uncover();
    if (Array.isArray(uncovered)) return button.replaceWith(...uncovered);
    button.disabled = true;
    uncovered.then(
      (nodes) => button.replaceWith(...nodes),
      () => (button.disabled = false),
    );
  };
  return button;
}

/** Spells out unseen characters and replaces long runs of blanks by a mark with their number. */
export function readable(text: string): string {
  const mark = (start: string, count: number) => `${start}${count}${markEnd}`;
  return withUnseenSpelled(text)
    .replace(/(?<=^|\n)(?:[^\S\n]*\n){3,}/g, (lines) => `${mark('\ue000', lines.split('\n').length - 1)}\n`)
    .replace(/[^\S\n]{25,}/g, (blanks) => mark('\ue001', blanks.length));
}

/** The beginning and end of a text that fit, and the `rest` between them. Never cuts within a character. */
export function endsOfText(shown: string, rows: number) {
  const half = Math.max(1, Math.floor((rows - 1) / 2));
  if (rowsEnd(shown, rows) === shown.length) return { beginning: shown, rest: '', end: '' };
  const from = wholeUpTo(shown, lastBreak(shown, rowsEnd(shown, half)));
  const to = Math.max(from, wholeUpTo(shown, lastBreak(shown, rowsStart(shown, half))));
  return { beginning: shown.slice(0, from), rest: shown.slice(from, to), end: shown.slice(to) };
}

/** The position where the first `rows` rows end. */
function rowsEnd(shown: string, rows: number): number {
  let at = 0;
  for (let row = 0; row < rows && at < shown.length; row++) {
    const lineEnd = shown.slice(at, at + charactersInARow).indexOf('\n');
    at = lineEnd < 0 ? Math.min(at + charactersInARow, shown.length) : at + lineEnd + 1;
  }
  return at;
}

/** The position where the last `rows` rows begin. */
function rowsStart(shown: string, rows: number): number {
  let at = shown.length;
  for (let row = 0; row < rows && at > 0; row++) {
    const from = Math.max(0, at - charactersInARow);
    const lineEnd = shown.slice(from, at - 1).lastIndexOf('\n');
    at = lineEnd < 0 ? from : from + lineEnd + 1;
  }
  return at;
}

/** A good place to cut near `at`: the start of a line in the row before `at`, else the start of a word. */
function lastBreak(shown: string, at: number): number {
  const from = Math.max(0, at - charactersInARow);
  const row = shown.slice(from, at);
  const line = row.lastIndexOf('\n') + 1;
  return from + (line || row.search(/\S*$/) || row.length);
}

/** The last position up to `at` where a cut splits no character, and no mark that stands for a long run of blanks. */
function wholeUpTo(shown: string, at: number): number {
  const begun = /[\ue000\ue001]\d*$/.exec(shown.slice(Math.max(0, at - 12), at));
  const whole = at - (begun?.[0].length ?? 0);
  return /[\udc00-\udfff]/.test(shown[whole] ?? '') ? whole - 1 : whole;
}

function withMarks(shown: string, draw: Draw): (Node | string)[] {
  return shown.split(/([\ue000\ue001]\d+\ue002)/).flatMap((part) => {
    const words = marks[part[0] ?? ''];
    if (!words) return part ? draw(part) : [];
    return el('bdi', 'ask-folded', () => tf(words, { n: formatNumber(parseInt(part.slice(1))) }));
  });
}
