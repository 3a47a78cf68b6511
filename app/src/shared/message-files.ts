// Reads and writes the attached files inside a message's text. Each file has a head line with its name, at the start or
// after a blank line, and then the text that was read from it. The platform's own screens use the same head lines, in
// English for every language.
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

/** Splits a message into the owner's words, exactly as they are, and the names of its files. */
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

/** A message without the content of its files: the owner's words, or else the names of the files. */
export function sayText(text: unknown): string {
  const { words, files } = attSplit(str(text));
  return words || files.map(({ name }) => name).join(', ');
}

/** An attached file with the text that the platform has read from it. */
export interface ReadFile extends FileName {
  text: string;
  /** The transcript of the speech in the file. */
  said: string;
  /** The platform's reference to a picture, by which the platform's tools can open the picture for some hours. */
  ref: string;
  at: number;
}

/**
 * The state of an attached file. "failed": the message is sent without it. "lost": the page was closed before the main
 * process had the whole file.
 */
export type FileState = ReadFile | 'failed' | 'lost';

/** Makes a `ReadFile` of the answer to an upload. Undefined if the platform found no text in the file. */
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

/** How long a reference to a picture is used. It expires after six hours, so the agent has half an hour to open it. */
const REF_LIVES = 5.5 * 3600_000;

/** Puts a message together from the owner's text and the attached files. */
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
