// A file inside a message: a head line that names it, at the start or after a blank line, and then what was read in it.
// The platform's own screens write and read the same heads, in every language.
import { str } from '../page/text.ts';

export type FileKind = 'image' | 'video' | 'file';

export interface FileName {
  kind: FileKind;
  name: string;
}

const heads: Record<FileKind, (name: string) => string> = {
  image: (name) => `\u{1f4f7} Attached image ("${name}") - auto description:`,
  video: (name) => `[Attached video: "${name}"]`,
  file: (name) => `\u{1f4c4} Attached file ("${name}") - the content:`,
};

const head =
  /(?:^|\n\n)(?:\u{1f4f7} Attached image \("([^"\n]*)"\) - auto description:|\[Attached video: "([^"\n]*)"\]|\u{1f4c4} Attached file \("([^"\n]*)"\) - the content:)\n/gu;

export const attBlock = ({ kind, name, text }: FileName & { text: string }) =>
  `${heads[kind](name.replace(/["\n\r]+/g, ' '))}\n${text}`;

/** The owner's words and the files that went with them. A message without files stays exactly as it is. */
export function attSplit(text: string): { words: string; files: FileName[] } {
  const found = [...text.matchAll(head)];
  const [first] = found;
  if (!first) return { words: text, files: [] };
  return {
    words: text.slice(0, first.index).trim(),
    files: found.map(([, image, video, file]) => {
      if (image !== undefined) return { kind: 'image', name: image };
      return video === undefined ? { kind: 'file', name: file ?? '' } : { kind: 'video', name: video };
    }),
  };
}

/** A message in one line: its words, else the names of its files. */
export function sayText(text: unknown): string {
  const { words, files } = attSplit(str(text));
  return words || files.map(({ name }) => name).join(', ');
}

export const attIcon = (kind: FileKind) => ({ image: 'image', video: 'play', file: 'doc' })[kind];
