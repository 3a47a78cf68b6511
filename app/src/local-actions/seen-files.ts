/** When the owner is asked, remembers the files that the request names. Later finds out which of them have changed. */
import { stat } from 'node:fs/promises';
import { dirname, extname, join } from 'node:path';
import { sha256 } from '../foundation/file-digest.ts';
import { diffLines } from '../foundation/line-difference.ts';
import { isBinaryFile, loadText } from '../foundation/text-file.ts';
import { isDocument } from '../permissions/documents.ts';
import type { ChangedFile } from '../shared/records/approval.ts';

/** Changes in a larger file are reported without their text. */
const LARGEST_SHOWN = 512 * 1024;
/** If a request names more files than this, changes in the other files are reported without their text too. */
const MOST_SHOWN = 300;

export interface SeenFile {
  path: string;
  /** Changes with every write to the file and can't be faked. Empty if there is no file. */
  version: string;
  text?: string;
}

export const seenFilesAt = (paths: readonly string[]): Promise<SeenFile[]> =>
  Promise.all(
    paths.map(async (path, index) => {
      const { version, size } = await versionOf(path);
      const isShown = version && size <= LARGEST_SHOWN && index < MOST_SHOWN;
      return { path, version, ...(isShown && { text: await textOf(path) }) };
    }),
  );

/**
 * Lists the files of `before` that have changed since. `places` are the files that the request names now: those that
 * `before` lacks count as changed too, if they exist. Exceptions are photos and the like that joined others of their
 * kind, such as uploads of a website: whoever allows a command for "*.jpg" means these too.
 */
export async function changesSince(
  before: readonly SeenFile[],
  places: readonly string[] = [],
): Promise<ChangedFile[]> {
  const known = new Set(before.map(({ path }) => path));
  const kinds = new Set(before.flatMap(({ path, version }) => (version ? kindOf(path) : [])));
  const added: SeenFile[] = [];
  for (const path of places) {
    const joins = !known.has(path) && kinds.has(kindOf(path)) && isDocument(path);
    if (!known.has(path) && !(joins && (await isBinaryFile(path)))) added.push({ path, version: '' });
  }
  const seen = [...before, ...added];
  const now = await Promise.all(seen.map(async ({ path }) => (await versionOf(path)).version));
  const touched = seen.filter(({ version }, index) => version !== now[index]);
  const changes = touched.map(async ({ path, version, text }): Promise<ChangedFile | undefined> => {
    const [{ text: newer } = { text: undefined }] = await seenFilesAt([path]);
    if (text !== undefined && newer !== undefined && sha256(text) === sha256(newer)) return undefined;
    const isComparable = newer !== undefined && (text !== undefined || !version);
    return { path, ...(isComparable && { change: diffLines(text, newer) }) };
  });
  return (await Promise.all(changes)).filter((change) => change !== undefined);
}

/** The same for all files of a folder that have the same ending. */
const kindOf = (path: string) => join(dirname(path), `*${extname(path)}`);

async function versionOf(path: string) {
  try {
    const found = await stat(path);
    const { ino, size, ctimeMs, mtimeMs } = found;
    if (found.isFile()) return { version: [ino, size, ctimeMs, mtimeMs].join(), size };
  } catch {
    // there is no such file
  }
  return { version: '', size: 0 };
}

const textOf = (path: string) =>
  loadText(path).then(
    ({ utf8, body }) => (utf8 ? body : undefined),
    () => undefined,
  );
