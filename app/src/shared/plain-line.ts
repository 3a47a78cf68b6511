// Turns an agent's Markdown into one line of plain text, for desktop notifications, search hits and lists.
import { cut } from './cut.ts';

/** How many characters are read. Some patterns below would be slow on long malicious texts. */
const mostRead = 4000;

/** One line of text without the marks of Markdown. `text` may be an excerpt that begins or ends in a link or table. */
export function plainLine(text: unknown): string {
  return cut(String(text ?? '').replace(/```[^]*?```/g, ' '), mostRead)
    .replace(/!?\[([^\]]*)\]\([^)]*(?:\)|$)/g, '$1')
    .replace(/\]\((?:https?:\/)?\/[^)\s]*\)?/g, '')
    .replace(/^[ \t]*\|?[ :]*--[ \t|:-]*(?:\n|$)/gm, '')
    .replace(/^(?:[ \t]*\|.*|.*\|[ \t]*$)(?:\n[ \t]*\|.*)*/gm, tableInWords)
    .replace(/^\s{0,3}(?:#{1,6}\s+|>\s?|[-*+]\s+(?=\S))/gm, '')
    .replace(/(\*\*|__)(.+?)\1/g, '$2')
    .replace(/(^|[^*\p{L}\p{N}_])\*(?!\s)([^*\n]+)\*(?![\p{L}\p{N}_])/gu, '$1$2')
    .replace(/(^|[^\p{L}\p{N}_])_(?!\s)([^_\n]+)_(?![\p{L}\p{N}_])/gu, '$1$2')
    .replace(/`([^`]+)`/g, '$1')
    .replace(/\s+/g, ' ')
    .trim();
}

function tableInWords(table: string) {
  const cellsOf = (row: string) => row.split('|').flatMap((cell) => cell.trim() || []);
  return table
    .split('\n')
    .map((row) => cellsOf(row).join(' · '))
    .join('; ');
}
