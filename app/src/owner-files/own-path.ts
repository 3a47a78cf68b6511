/**
 * Texts made in a private copy that name the copy by its full path, as scripts, playlists and drawings with linked
 * pictures do. Once the copy is closed, these paths would lead nowhere, so the folder gets them with its own path.
 */
import { isTextName, readFile, stat } from '../foundation/exact-names.ts';
import { beginsBinary } from '../foundation/text-file.ts';

const LARGEST_TEXT = 16 * 1024 * 1024;

/** The ways in which texts write a path: as it is, in an address, and in a command line. */
const WAYS = [
  (path: string) => path,
  encodeURI,
  (path: string) => path.replace(/[^\p{L}\p{N}/.:@%+=,_-]/gu, '\\$&'),
];

/** The file's text with the path `folder` in place of `copy`. Undefined if it doesn't name the copy, or isn't a text. */
export async function withOwnPath(file: string, copy: string, folder: string): Promise<Buffer | undefined> {
  if (!isTextName(copy + folder) || (await stat(file)).size > LARGEST_TEXT) return undefined;
  const bytes = await readFile(file);
  const names = WAYS.map((write) => [write(copy), write(folder)].map(asBytes) as [string, string]);
  if (!names.some(([name]) => bytes.includes(name, 0, 'latin1')) || beginsBinary(bytes)) return undefined;
  const text = names.reduce((all, [name, own]) => all.replaceAll(name, () => own), bytes.toString('latin1'));
  return Buffer.from(text, 'latin1');
}

/** The bytes of a text as a string with one character for each, so that it can be found in a text of any encoding. */
const asBytes = (text: string) => Buffer.from(text).toString('latin1');
