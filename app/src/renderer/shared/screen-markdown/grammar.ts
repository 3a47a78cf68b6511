// Parses markdown of the platform's answers, summaries and notes. The chat's own parser knows pictures too.

import { ADDRESS_IN_BRACKETS, bareAddresses } from '../bare-addresses.ts';

/** A source marker such as [S1], [D2] or [D-HIT3]. The group is the label. */
const REF = /\[((?:S|D-HIT|D)\d+)\]/g;

export type Block =
  | { kind: 'code'; code: string }
  | { kind: 'table'; head: string[]; rows: string[][] }
  | { kind: 'heading'; level: number; text: string }
  /** A list without `start` is a bulleted one. */
  | { kind: 'list'; start?: number; items: string[] }
  | { kind: 'paragraph'; lines: string[] };

export type Form =
  | { kind: 'text' | 'strong' | 'em' | 'code' | 'ref'; text: string }
  | { kind: 'link'; text: string; address: string };

const heading = /^(#{1,4})\s+(.*)/s;
const item = /^\s*(?:[-*•]|(\d+)[.)])\s+(.*)/s;
const underHead = /^\s*(?:\|\s*)?:?--/;

const isFence = (line: string) => line.startsWith('```');
const isRow = (line: string) => /^\|.*\|$/s.test(line.trim());
const endsParagraph = (line: string) =>
  /^\s*(\||$)/.test(line) || isFence(line) || heading.test(line) || item.test(line);

const cellsOf = (row: string) =>
  row
    .trim()
    .slice(1, -1)
    .split('|')
    .map((cell) => cell.trim());

export function blocksOf(markdown: string): Block[] {
  const lines = markdown.split(/\r?\n/);
  const blocks: Block[] = [];
  let openList: (Block & { kind: 'list' }) | undefined;
  let at = 0;

  function takeWhile(belongs: (line: string) => boolean) {
    const from = at;
    while (at < lines.length && belongs(lines[at]!)) at++;
    return lines.slice(from, at);
  }

  function blockFrom(line: string): Block {
    if (isFence(line)) {
      const code = takeWhile((next) => !isFence(next)).join('\n');
      at++;
      return { kind: 'code', code };
    }
    if (isRow(line) && underHead.test(lines[at] ?? '')) {
      at++;
      return { kind: 'table', head: cellsOf(line), rows: takeWhile(isRow).map(cellsOf) };
    }
    const [, marks, text = ''] = heading.exec(line) ?? [];
    if (marks) return { kind: 'heading', level: marks.length, text };
    return { kind: 'paragraph', lines: [line, ...takeWhile((next) => !endsParagraph(next))] };
  }

  while (at < lines.length) {
    const line = lines[at++]!;
    const [isItem, number, text = ''] = item.exec(line) ?? [];
    if (isItem) {
      const start = number === undefined ? undefined : Number(number);
      if (!openList || (openList.start === undefined) !== (start === undefined))
        blocks.push((openList = { kind: 'list', start, items: [] }));
      openList.items.push(text);
    } else if (line.trim()) {
      openList = undefined;
      blocks.push(blockFrom(line));
    } else if (!item.test(lines[at] ?? '')) {
      openList = undefined; // a single blank line between two items doesn't end the list
    }
  }
  return blocks;
}

/** If several patterns match at the same position, the first one wins. */
const anyForm = new RegExp(
  [
    /\*\*([^*]+)\*\*/,
    /\*([^*\s][^*]*)\*/,
    /`([^`]+)`/,
    new RegExp(String.raw`\[([^\]]+)\]\((${ADDRESS_IN_BRACKETS})\)`),
    REF,
  ]
    .map(({ source }) => source)
    .join('|'),
  'g',
);

/** Splits a line into plain text, bold text, links and so on. The text inside these isn't parsed again. */
export function formsOf(line: string): Form[] {
  const forms: Form[] = [];
  let read = 0;
  const addText = (text: string) => text && forms.push({ kind: 'text', text });
  function textUpTo(to: number) {
    const text = line.slice(read, to);
    let from = 0;
    for (const { start, end } of bareAddresses(text)) {
      const address = text.slice(start, end);
      addText(text.slice(from, start));
      forms.push({ kind: 'link', text: address, address });
      from = end;
    }
    addText(text.slice(from));
  }
  for (const found of line.matchAll(anyForm)) {
    const [whole, strong, em, code, label, address = '', ref = ''] = found;
    textUpTo(found.index);
    if (strong) forms.push({ kind: 'strong', text: strong });
    else if (em) forms.push({ kind: 'em', text: em });
    else if (code) forms.push({ kind: 'code', text: code });
    else if (label) forms.push({ kind: 'link', text: label, address });
    else forms.push({ kind: 'ref', text: ref });
    read = found.index + whole.length;
  }
  textUpTo(line.length);
  return forms;
}
