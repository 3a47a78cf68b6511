// Finds the lines in which two texts differ, by Myers's shortest edit script. The search is limited, so that it stays
// fast for texts that have little in common.
import { cut } from '../shared/cut.ts';
import { commonEnds, type DiffHunk, type DiffLine, type LineDiff } from '../shared/line-diff.ts';

const MAX_EDITS = 800;

type MaybeText = string | null | undefined;

/** The lines in which two texts differ. Ignores the kind of line ends, and whether the last line has one. */
export function diffLines(before: MaybeText, after: MaybeText, context = 3): LineDiff {
  const [a, b] = [linesOf(before), linesOf(after)];
  const { head, tail } = commonEnds(a, b);
  const firstShown = Math.max(0, head - context);
  const rows = [
    ...rowsOf(' ', a.slice(firstShown, head)),
    ...editScript(a.slice(head, a.length - tail), b.slice(head, b.length - tail)),
    ...rowsOf(' ', a.slice(a.length - tail, a.length - tail + context)),
  ];
  numberRows(rows, firstShown + 1);
  const count = (mark: DiffLine['t']) => rows.filter(({ t }) => t === mark).length;
  return { added: count('+'), removed: count('-'), hunks: hunksOf(rows, context) };
}

export function diffText({ hunks }: LineDiff, limit = 6000): string {
  let whole = '';
  for (const { new_start, old_start, lines } of hunks) {
    whole += `${whole && '\n'}@@ line ${new_start || old_start} @@`;
    for (const { t, text } of lines) {
      whole += `\n${t}${text}`;
      if (whole.length > limit) return `${cut(whole, limit)}\n…`;
    }
  }
  return whole;
}

function linesOf(text: MaybeText): string[] {
  if (!text) return [];
  const lines = text.replaceAll('\r\n', '\n').split('\n');
  if (lines.at(-1) === '') lines.pop();
  return lines;
}

function rowsOf(t: DiffLine['t'], lines: string[]): DiffLine[] {
  return lines.map((text) => ({ t, text }));
}

/** For a diagonal (old position minus new), the furthest old position that a given number of edits reaches. */
type Reach = (diagonal: number) => number;

function editScript(a: string[], b: string[]): DiffLine[] {
  const reaches: Reach[] = [];
  let reach: Reach = () => 0;
  for (let edits = 0; edits <= Math.min(a.length + b.length, MAX_EDITS); edits++) {
    reaches.push(reach);
    const furthest = new Int32Array(2 * edits + 1);
    for (let k = -edits; k <= edits; k += 2) {
      let x = comesByAdding(reach, k, edits) ? reach(k + 1) : reach(k - 1) + 1;
      while (x < a.length && x - k < b.length && a[x] === b[x - k]) x++;
      if (x >= a.length && x - k >= b.length) return walkBack(a, b, reaches);
      furthest[k + edits] = x;
    }
    reach = (diagonal) => furthest[diagonal + edits] ?? 0;
  }
  return [...rowsOf('-', a), ...rowsOf('+', b)];
}

/** Whether the last edit on the way to diagonal `k` adds a line. Of a replaced line, the removal comes first. */
function comesByAdding(reach: Reach, k: number, edits: number): boolean {
  return k === -edits || (k !== edits && reach(k - 1) < reach(k + 1));
}

/** Collects the lines of the shortest edit script, from the end. `reaches[n]`: how far n edits make the texts match. */
function walkBack(a: string[], b: string[], reaches: Reach[]): DiffLine[] {
  const pieces: DiffLine[][] = [];
  let [x, y] = [a.length, b.length];
  for (const [edits, reach] of [...reaches.entries()].slice(1).reverse()) {
    const added = comesByAdding(reach, x - y, edits);
    const diagonal = x - y + (added ? 1 : -1);
    const fromX = reach(diagonal);
    pieces.push(rowsOf(' ', a.slice(added ? fromX : fromX + 1, x)));
    [x, y] = [fromX, fromX - diagonal];
    pieces.push(added ? rowsOf('+', b.slice(y, y + 1)) : rowsOf('-', a.slice(x, x + 1)));
  }
  pieces.push(rowsOf(' ', a.slice(0, x)));
  return pieces.reverse().flat();
}

function numberRows(rows: DiffLine[], first: number) {
  let [oldNumber, newNumber] = [first, first];
  for (const row of rows) {
    if (row.t !== '+') row.o = oldNumber++;
    if (row.t !== '-') row.n = newNumber++;
  }
}

function hunksOf(rows: DiffLine[], context: number): DiffHunk[] {
  const spans: { from: number; to: number }[] = [];
  rows.forEach(({ t }, index) => {
    if (t === ' ') return;
    const [from, to] = [Math.max(0, index - context), index + context + 1];
    const last = spans.at(-1);
    if (last && from <= last.to) last.to = to;
    else spans.push({ from, to });
  });
  return spans.map(({ from, to }) => {
    const lines = rows.slice(from, to);
    return {
      old_start: lines.find(({ o }) => o)?.o ?? 0,
      new_start: lines.find(({ n }) => n)?.n ?? 0,
      lines,
    };
  });
}
