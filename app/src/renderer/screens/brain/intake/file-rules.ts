// Which files the notebooks take, and how they are cut into pieces and named.

const SOUND = '.mp3 .mp4 .mpeg .mpga .m4a .wav .webm .ogg .flac .opus .oga .aac .amr .3gp .3ga .wma'.split(
  ' ',
);
export const ACCEPTED = ['.pdf', '.txt', '.md', '.csv', '.tsv', '.docx', ...SOUND];

const MOST_FILES = 200;
/** The largest file that is sent whole, and the size of every piece but the last. */
export const PIECE = 8 * 1024 * 1024;
export const LARGEST_DIGESTED = 256 * 1024 * 1024;

export const isAccepted = (name: string) => ACCEPTED.some((ending) => name.toLowerCase().endsWith(ending));

const left = new Set(['node_modules', '__macosx', 'venv', 'dist', 'build']);

/** Of a folder, hidden things and what programs make are left out. */
export const isSkipped = (path: string) =>
  path.split('/').some((part) => part.startsWith('.') || left.has(part.toLowerCase()));

export interface Batch<File> {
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

/** From where to where each piece goes. */
export const piecesOf = (size: number): [number, number][] =>
  Array.from({ length: Math.ceil(size / PIECE) }, (_, at) => [at * PIECE, Math.min(size, (at + 1) * PIECE)]);

export const uploadId = (name: string, now = Date.now(), unique: string = crypto.randomUUID()) =>
  `${now}_${unique}_${name.replace(/[^\w.-]+/g, '_').slice(0, 80)}`;

/** What no file may have in its name becomes "_". */
export const asFileName = (name: string) => name.replace(/[\\/:*?"<>|]+/g, '_');

/** Numbers and addresses of people: a notebook may mask them in a text, and nobody would in its name. */
const PERSONAL = / ?(?:[\w.+-]+@[\w.-]+|[+(]?\d[\d ()-]{5,}\d)/g;
const DATE = /^ ?(?:(?:19|20)\d\d(?:-\d\d-\d\d| ?- ?(?:19|20)\d\d)|\d\d-\d\d-\d{4})\b/;
/** Far more than a name needs, so that typing in a long text stays quick. */
const BEGINNING = 500;

/** A pasted text's first line, without the dot of a sentence, which an ending follows. */
export function nameOfText(text: string): string {
  const beginning = text.trim().slice(0, BEGINNING);
  const plain = beginning.replace(PERSONAL, (found) => (DATE.test(found) ? found : ''));
  return /(?![.,:;\s-]).{0,59}[^.,:;\s-]/.exec(plain)?.[0] ?? '';
}

export const withoutEnding = (name: string) => name.replace(/(?<=.)\.[^.]+$/, '');
