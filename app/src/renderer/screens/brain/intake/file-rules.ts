// Which files notebooks accept, the pieces in which large files are sent, and how files are named.

const SOUND = '.mp3 .mp4 .mpeg .mpga .m4a .wav .webm .ogg .flac .opus .oga .aac .amr .3gp .3ga .wma'.split(
  ' ',
);
export const ACCEPTED = ['.pdf', '.txt', '.md', '.csv', '.tsv', '.docx', ...SOUND];

const MOST_FILES = 200;
/** Larger files are sent in pieces of this size. */
export const PIECE = 8 * 1024 * 1024;
export const LARGEST_DIGESTED = 256 * 1024 * 1024;

export const isAccepted = (name: string) => ACCEPTED.some((ending) => name.toLowerCase().endsWith(ending));

const left = new Set(['node_modules', '__macosx', 'venv', 'dist', 'build']);

/** Whether a path of a dropped folder is left out: hidden files, and folders that programs generate. */
export const isSkipped = (path: string) =>
  path.split('/').some((part) => part.startsWith('.') || left.has(part.toLowerCase()));

interface Batch<File> {
  files: File[];
  otherTypes: number;
  tooMany: number;
}

export function batchOf<File extends { name: string }>(given: readonly File[]): Batch<File> {
  const accepted = given.filter(({ name }) => isAccepted(name));
  return {
    files: accepted.slice(0, MOST_FILES),
    otherTypes: given.length - accepted.length,
    tooMany: Math.max(0, accepted.length - MOST_FILES),
  };
}

/** The start and end of each piece. */
export const piecesOf = (size: number): [number, number][] =>
  Array.from({ length: Math.ceil(size / PIECE) }, (_, at) => [at * PIECE, Math.min(size, (at + 1) * PIECE)]);

export const uploadId = (name: string, now = Date.now(), unique: string = crypto.randomUUID()) =>
  `${now}_${unique}_${name.replace(/[^\w.-]+/g, '_').slice(0, 80)}`;

/** Replaces characters that file names can't contain. */
export const asFileName = (name: string) => name.replace(/[\\/:*?"<>|]+/g, '_');

/** Phone numbers and email addresses. They are left out of names, because a notebook masks them only in texts. */
const PERSONAL = / ?(?:[\w.+-]+@[\w.-]+|[+(]?\d[\d ()-]{5,}\d)/g;
const DATE = /^ ?(?:(?:19|20)\d\d(?:-\d\d-\d\d| ?- ?(?:19|20)\d\d)|\d\d-\d\d-\d{4})\b/;
/** Names are made from the start of a text only, so that typing stays quick in a long text. */
const BEGINNING = 500;

/** Suggests a file name without ".txt" from a text's first line. Leaves out phone numbers and email addresses. */
export function nameOfText(text: string): string {
  const beginning = text.trim().slice(0, BEGINNING);
  const plain = beginning.replace(PERSONAL, (found) => (DATE.test(found) ? found : ''));
  return /(?![.,:;\s-]).{0,59}[^.,:;\s-]/.exec(plain)?.[0] ?? '';
}

export const withoutEnding = (name: string) => name.replace(/(?<=.)\.[^.]+$/, '');
