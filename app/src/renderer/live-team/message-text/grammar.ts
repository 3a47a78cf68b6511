// Parses the formatting of an agent's answer into records, never into markup.

export type Block =
  | { kind: 'code'; code: string }
  | { kind: 'heading'; level: 3 | 4; text: string }
  | { kind: 'rule' }
  | { kind: 'table'; head: string[]; rows: string[][] }
  /** Without `start` the list has bullets. An item can have several lines. */
  | { kind: 'list'; start?: number; items: string[][] }
  | { kind: 'quote'; text: string }
  | { kind: 'paragraph'; lines: string[] };

export type Inline =
  | { kind: 'text' | 'code'; text: string }
  | { kind: 'strong'; inside: Inline[] }
  | { kind: 'link'; text: string; address: string };

const bareEnd = '[^\\s<>()"\'`]{0,2000}[^\\s<>()"\'`.,;:!?]';
/** All inline formats. If several match at the same place, the first one in this list wins. */
const INLINE_RE = new RegExp(
  [
    '`(?<code>[^`\\n]+)`',
    '\\*\\*(?<strong>\\S(?:.*?\\S)?)\\*\\*',
    '__(?<underlined>\\S(?:.*?\\S)?)__',
    // pictures become plain links
    '!?\\[(?<label>[^\\]\\n]{1,300})\\]\\((?<target>(?:https?://|/(?!/))[^\\s)]{1,2000})\\)',
    `(?<bare>https?://${bareEnd}|(?<![\\w/.])/api/(?:uploads|agent-media)/${bareEnd})`,
  ].join('|'),
  'g',
);

export function inlineOf(line: string): Inline[] {
  const pieces: Inline[] = [];
  let read = 0;
  const textUpTo = (end: number) => end > read && pieces.push({ kind: 'text', text: line.slice(read, end) });
  for (const found of line.matchAll(INLINE_RE)) {
    const { code, strong, underlined, label, target, bare = '' } = found.groups!;
    const bold = strong ?? underlined;
    textUpTo(found.index);
    if (code) pieces.push({ kind: 'code', text: code });
    else if (bold) pieces.push({ kind: 'strong', inside: inlineOf(bold) });
    else pieces.push({ kind: 'link', text: label ?? bare, address: target ?? bare });
    read = found.index + found[0].length;
  }
  textUpTo(line.length);
  return pieces;
}

const isFence = (line: string) => /^\s*```/.test(line);
const heading = /^ {0,3}(#{1,6})\s+(.*?)[\s#]*$/;
const rule = /^ {0,3}([-*_])\s*(?:\1\s*){2,}$/;
const delimiter = /^\s*\|?\s*:?-{2,}:?\s*(?:\|\s*:?-{2,}:?\s*)*\|?\s*$/;
const item = /^\s*(?:[-*+•]|(\d{1,3})[.)])\s+(.*)$/;
const quote = /^\s*> ?(.*)$/;

const cellsOf = (line: string) =>
  line
    .trim()
    .replace(/^\||\|$/g, '')
    .split('|')
    .map((cell) => cell.trim());

export function blocksOf(text: string): Block[] {
  const lines = text.replace(/\r\n?/g, '\n').split('\n');
  const blocks: Block[] = [];
  /** The block that the next line may continue. */
  let open: Block | undefined;
  let at = 0;

  function takeWhile(belongs: (line: string) => boolean) {
    const from = at;
    while (at < lines.length && belongs(lines[at]!)) at++;
    return lines.slice(from, at);
  }
  function add(block: Block, staysOpen = false) {
    blocks.push(block);
    open = staysOpen ? block : undefined;
  }

  while (at < lines.length) {
    const line = lines[at++]!;
    if (isFence(line)) {
      const code = takeWhile((next) => !isFence(next)).join('\n');
      at++;
      add({ kind: 'code', code });
      continue;
    }
    const [, marks, title = ''] = heading.exec(line) ?? [];
    const [isItem, number, words = ''] = item.exec(line) ?? [];
    const next = lines[at] ?? '';
    if (!line.trim()) open = undefined;
    else if (marks) add({ kind: 'heading', level: marks.length < 3 ? 3 : 4, text: title });
    else if (rule.test(line)) add({ kind: 'rule' });
    else if (line.includes('|') && delimiter.test(next)) {
      at++;
      const rows = takeWhile((row) => row.includes('|') && row.trim() !== '').map(cellsOf);
      add({ kind: 'table', head: cellsOf(line), rows });
    } else if (isItem) {
      const isNumbered = number !== undefined;
      const joins = open?.kind === 'list' && (open.start !== undefined) === isNumbered;
      if (!joins) add({ kind: 'list', ...(isNumbered && { start: Number(number) }), items: [] }, true);
      if (open?.kind === 'list') open.items.push([words]);
    } else if (quote.test(line)) add({ kind: 'quote', text: quote.exec(line)![1]! });
    else if (open?.kind === 'list' && /^\s{2}/.test(line)) open.items.at(-1)!.push(line.trim());
    else if (open?.kind === 'paragraph') open.lines.push(line);
    else add({ kind: 'paragraph', lines: [line] }, true);
  }
  return blocks;
}
