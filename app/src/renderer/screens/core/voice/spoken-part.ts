import { keepLines } from '../text.ts';

const LONGEST = 400;
const ENOUGH = 220;
const POINT = /^(?:[-•–]|\d+[.)])\s/;

/** The opening sentences of an answer, without its lists and addresses. */
export function spokenPart(text: string): string {
  const words = text
    .replace(/\[([^\]]*)\]\(https?:\/\/[^)\s]*\)/g, '$1')
    .replace(/https?:\/\/[^\s"'<>)\]}\\*`]+/g, '');
  const lines = keepLines(words)
    .split('\n')
    .map((line) => line.trim());
  const isProse = (line: string) => line !== '' && !POINT.test(line);
  const start = lines.findIndex(isProse);
  if (start < 0) return '';
  const end = lines.findIndex((line, at) => at > start && !isProse(line));
  const paragraph = lines.slice(start, end < 0 ? undefined : end).join(' ');

  let part = '';
  for (const sentence of paragraph.match(/[^.!?…]+[.!?…]*\s*/g) ?? []) {
    if (part && part.length + sentence.length > ENOUGH) break;
    part += sentence;
  }
  return part.trim().replace(/:$/, '.').slice(0, LONGEST);
}
