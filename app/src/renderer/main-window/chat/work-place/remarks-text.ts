import type { DiffLine } from '../../../../shared/line-diff.ts';

/** The owner's remark on a line of a shown change. `side` tells whether the line was added, removed or is unchanged. */
export interface Remark {
  path: string;
  /** The file's name as the list of changes shows it. */
  name: string;
  line: number;
  side: DiffLine['t'];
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
