// A file inside a message: a head line that names it, at the start or after a blank line, and then what was read in it.
// The platform's own screens write and read the same heads, in every language.
import { clip, paragraphs, str } from './short-text.ts';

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

/** What the platform has read in a file. */
export interface ReadFile extends FileName {
  text: string;
  /** What is spoken in it. */
  said: string;
  /** The platform's own name for a picture, which its tools can open for some hours. */
  ref: string;
  at: number;
}

/** "failed" says that a message goes without it, "lost" that its page has ended before all of it was here. */
export type FileState = ReadFile | 'failed' | 'lost';

/** Nothing for an answer without any words. */
export function readFile(answer: unknown, name: string): ReadFile | undefined {
  const { text, kind, filename, transcript, image_ref } = Object(answer) as Record<string, unknown>;
  if (typeof text !== 'string' || !text.trim()) return undefined;
  return {
    kind: kind === 'image' || kind === 'video' ? kind : 'file',
    text,
    name: str(filename) || name,
    said: transcript === undefined ? (kind === 'audio' ? text.trim() : '') : str(transcript),
    ref: kind === 'image' && typeof image_ref === 'string' ? image_ref : '',
    at: Date.now(),
  };
}

/** The platform opens a picture by its reference for six hours. */
const REF_LIVES = 5.5 * 3600_000;

/** The owner's own words with the files that go with them. */
export function withFiles(written: string, files: ReadFile[]) {
  const text = paragraphs(written, ...files.map((file) => attBlock(file).trim()));
  const spoken = files.map(({ said }) => said).filter(Boolean);
  return {
    text,
    langText: written || spoken.join('\n'),
    imageRefs: files.filter(({ ref, at }) => ref && Date.now() - at < REF_LIVES).map(({ ref }) => ref),
    title: files.length ? clip(sayText(text), 80) : '',
  };
}
