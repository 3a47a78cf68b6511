// Splits an agent's text into blocks, without parsing the marks within lines (`inline.ts` does that). The splitting is
// so fast that a growing reply is split again each time; only blocks with a changed source are redrawn.

export type Block = { source: string } & (
  | { kind: 'blank' | 'rule' }
  /** Usually a single line; several lines if bold text continues on the next one. */
  | { kind: 'lines'; lines: Line[] }
  | { kind: 'table'; head: string[]; rows: string[][] }
  | { kind: 'code'; language: string; code: string }
);

export type Line = { text: string } & (
  | { kind: 'plain' | 'quote' }
  | { kind: 'heading'; level: number }
  | { kind: 'item'; mark: string; indent: number }
);

const fence = '```';

/** Splits a text into blocks. With `growing`, an open code block counts as code, because its end is still to come. */
export function parseBlocks(written: string, growing = false): Block[] {
  const text = written.replace(/\r\n?/g, '\n');
  const blocks: Block[] = [];
  let from = 0;
  for (let opens = text.indexOf(fence); opens >= 0; opens = text.indexOf(fence, from)) {
    const closes = text.indexOf(fence, opens + fence.length);
    if (closes < 0 && !growing) break;
    const before = text.slice(from, opens).split('\n');
    const indent = before.at(-1)?.trim() ? '' : (before.pop() ?? '');
    addProse(blocks, from ? afterFence(before) : before);
    const inside = text.slice(opens + fence.length, closes < 0 ? undefined : closes);
    blocks.push(codeBlock(closes < 0 ? inside.replace(/``?$/, '') : inside, indent));
    from = closes < 0 ? text.length : closes + fence.length;
  }
  const rest = text.slice(from).split('\n');
  addProse(blocks, from ? afterFence(rest) : rest);
  return blocks;
}

/** Skips the empty rest of the line that closed a code block. */
const afterFence = (lines: string[]) => (lines[0]?.trim() ? lines : lines.slice(1));

/** Parses a code block. Inside a list the block is indented, and the indent isn't part of the code. */
function codeBlock(source: string, indent: string): Block {
  const [head = '', language = ''] = /^([\w+#.-]*)[ \t]*\n?/.exec(source) ?? [];
  const lines = source.slice(head.length).split('\n');
  if (!lines.at(-1)?.trim()) lines.pop();
  const code = lines.map((line) => (line.startsWith(indent) ? line.slice(indent.length) : line)).join('\n');
  return { kind: 'code', source, language, code };
}

function addProse(blocks: Block[], lines: string[]) {
  for (let at = 0; at < lines.length;) {
    const line = lines[at] ?? '';
    let end = at + 1;
    if (!line.trim()) {
      blocks.push({ kind: 'blank', source: '' });
    } else if (isRule(line)) {
      blocks.push({ kind: 'rule', source: '' });
    } else if (isRow(line) && isSeparator(lines[end])) {
      end++;
      while (isRow(lines[end])) end++;
      const rows = lines.slice(at + 2, end);
      blocks.push({
        kind: 'table',
        source: [line, ...rows].join('\n'),
        head: cellsOf(line),
        rows: rows.map(cellsOf),
      });
    } else {
      end = endOfBold(lines, at);
      const joined = lines.slice(at, end);
      blocks.push({ kind: 'lines', source: joined.join('\n'), lines: joined.map(readLine) });
    }
    at = end;
  }
}

const isRule = (line: string) => /^ {0,3}(-{3,}|\*{3,}|_{3,})[ \t]*$/.test(line);
const isRow = (line = '') => /^\|.*\|$/.test(line.trim());
const isSeparator = (line = '') => /^(\|\s*)?:?--/.test(line.trimStart());

/** Splits a table row into cells. A bar within inline code doesn't separate cells. */
function cellsOf(row: string): string[] {
  const inside = row.trim().slice(1, -1);
  const cells = [];
  let from = 0;
  for (const { 0: found, index } of inside.matchAll(/`[^`]+`|\|/g)) {
    if (found !== '|') continue;
    cells.push(inside.slice(from, index).trim());
    from = index + 1;
  }
  return [...cells, inside.slice(from).trim()];
}

/** The index of the line after the block that begins at `at`. Bold text may continue over several lines. */
function endOfBold(lines: string[], at: number): number {
  const unpaired = (line = '') => line.includes('**') && line.split('**').length % 2 === 0;
  if (!unpaired(lines[at])) return at + 1;
  for (let next = at + 1; next < lines.length; next++) {
    const line = lines[next] ?? '';
    if (!line.trim() || isRule(line) || isRow(line)) break;
    if (unpaired(line)) return next + 1;
  }
  return at + 1;
}

function readLine(line: string): Line {
  const [item, indent = '', mark = ''] = /^(\s*)([-*]|\d{1,3}[.)]) (?=.)/.exec(line) ?? [];
  if (item) {
    const text = line.slice(item.length).trimStart();
    return { kind: 'item', text, mark: mark.length > 1 ? mark : '•', indent: indent.length };
  }
  const [heading] = /^#+ (?=.)/.exec(line) ?? [];
  if (heading) {
    return { kind: 'heading', text: line.slice(heading.length), level: Math.min(heading.length - 1, 3) };
  }
  const [quote] = /^> ?/.exec(line) ?? [];
  return quote ? { kind: 'quote', text: line.slice(quote.length) } : { kind: 'plain', text: line };
}
