// The recycle bin as every Linux file manager keeps it: the file, and beside it a note of where it came from.
import { homedir } from 'node:os';
import { basename, dirname, join, relative, resolve } from 'node:path';
import {
  lstat,
  mkdir,
  percentEncoded,
  realpath,
  rename,
  rm,
  stat,
  writeFile,
} from '../../foundation/exact-names.ts';
import { errorCode, isThere } from '../../foundation/file-errors.ts';

export async function moveToBin(given: string) {
  const path = join(await realpath(dirname(resolve(given))), basename(resolve(given))); // a link goes itself
  const { bin, noted } = await binFor(path);
  for (const part of ['files', 'info']) await makeOnce(join(bin, part));
  const { place, note } = await reserve(bin, basename(path), noteFor(noted));
  try {
    await rename(path, place);
  } catch (failure) {
    await rm(note, { force: true });
    throw failure;
  }
}

/** Nothing is copied: every volume has a bin of its own, whose notes count from the volume's top. */
async function binFor(path: string): Promise<{ bin: string; noted: string }> {
  const { dev } = await stat(dirname(path));
  const data = process.env['XDG_DATA_HOME'] || join(homedir(), '.local', 'share');
  await makeOnce(data);
  if ((await stat(data)).dev === dev) return { bin: join(data, 'Trash'), noted: path };

  let top = dirname(path);
  while (top !== dirname(top) && (await stat(dirname(top))).dev === dev) top = dirname(top);
  const user = process.getuid?.();
  const bin = join(top, `.Trash-${user}`);
  await makeOnce(bin);
  const found = await lstat(bin); // on a shared volume somebody else may have laid it there
  if (!found.isDirectory() || found.uid !== user) throw new Error(`${bin} is not this user's recycle bin`);
  return { bin, noted: relative(top, path) };
}

/** A restore sends thousands of files there, and a look takes far less time. */
async function makeOnce(folder: string) {
  if (!(await isThere(folder))) await mkdir(folder, { recursive: true, mode: 0o700 });
}

function noteFor(path: string): string {
  const now = new Date();
  const localTime = new Date(now.getTime() - now.getTimezoneOffset() * 60_000).toISOString().slice(0, 19);
  return `[Trash Info]\nPath=${path.split('/').map(percentEncoded).join('/')}\nDeletionDate=${localTime}\n`;
}

/** Writing the note takes the name, also against other programs. */
async function reserve(bin: string, ownName: string, text: string) {
  const stem = [...ownName].slice(-56).join(''); // with number and ending still a name that fits, in any script
  for (let count = 1; ; count++) {
    const name = count === 1 ? stem : `${count}-${stem}`;
    const [place, note] = [join(bin, 'files', name), join(bin, 'info', `${name}.trashinfo`)];
    if (await isThere(place)) continue;
    try {
      await writeFile(note, text, { flag: 'wx', mode: 0o600 });
      return { place, note };
    } catch (failure) {
      if (errorCode(failure) !== 'EEXIST') throw failure;
    }
  }
}
