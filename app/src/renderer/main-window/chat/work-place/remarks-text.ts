import type { DiffLine } from '../../../../shared/line-diff.ts';

/** What the owner says about one line. A line has at most one: its file, number and side name it. */
export interface Remark {
  path: string;
  /** The file's, as it is listed. */
  name: string;
  line: number;
  side: DiffLine['t'];
  /** The line's own. */
  text: string;
  words: string;
}

/** All remarks as one message. `deletedWord` marks a line that the file no longer has. */
export function remarksText(remarks: readonly Remark[], deletedWord: string): string {
  return remarks
    .map(({ name, line, side, text, words }) => {
      const where = side === '-' ? `${name}:${line} (${deletedWord})` : `${name}:${line}`;
      return `${where}\n> ${text}\n${words}`;
    })
    .join('\n\n');
}
