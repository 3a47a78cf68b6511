// Reads and makes folders for the page of the app's own file chooser.
import { constants } from 'node:fs';
import { access, mkdir, readdir, stat } from 'node:fs/promises';
import { homedir } from 'node:os';
import { dirname, isAbsolute, join, resolve } from 'node:path';
import { contentTypeOf } from '../foundation/content-type.ts';
import { errorCode } from '../foundation/file-errors.ts';
import type { ChooserDoor, ChooserRefusal, FolderEntry, Listing } from '../shared/chooser.ts';

export const isFolder = (path: string) =>
  stat(path).then(
    (found) => found.isDirectory(),
    () => false,
  );

const isFile = (path: string) =>
  stat(path).then(
    (found) => found.isFile(),
    () => false,
  );

/** Lists a folder. `typed` may be a path that the owner typed, also that of a file. */
export const list: ChooserDoor['list'] = async (typed) => {
  const wanted = typed.replace(/^~(?=$|[\\/])/, () => homedir());
  if (!isAbsolute(wanted)) return { refusal: 'missing' };
  const folder = resolve(wanted);
  if (await isFile(folder)) return { ...(await list(dirname(folder))), file: folder };
  try {
    const found = await readdir(folder, { withFileTypes: true });
    const entries = await Promise.all(
      found.map(async (entry) => {
        const path = join(folder, entry.name);
        return {
          name: entry.name,
          path,
          isFolder: entry.isSymbolicLink() ? await isFolder(path) : entry.isDirectory(),
        };
      }),
    );
    const byName = new Intl.Collator(undefined, { numeric: true }).compare;
    entries.sort((a, b) => Number(b.isFolder) - Number(a.isFolder) || byName(a.name, b.name));
    return { folder, parent: dirname(folder) === folder ? null : dirname(folder), entries };
  } catch (failure) {
    return refusalFor(failure);
  }
};

export function markOthers(listing: Listing | ChooserRefusal, accept: string[] = []) {
  if ('refusal' in listing || !accept.length) return listing;
  const isWanted = ({ name, isFolder }: FolderEntry) =>
    isFolder || accept.some((one) => fits(name.toLowerCase(), one.toLowerCase()));
  return { ...listing, entries: listing.entries.map((one) => ({ ...one, isOther: !isWanted(one) })) };
}

function fits(name: string, wanted: string): boolean {
  if (wanted.startsWith('.')) return name.endsWith(wanted);
  const type = contentTypeOf(name);
  return wanted.endsWith('/*') ? type.startsWith(wanted.slice(0, -1)) : type === wanted;
}

export const makeFolder: ChooserDoor['makeFolder'] = async (parent, name) => {
  if (!isPlainName(name)) return { refusal: 'bad_name' };
  const folder = join(parent, name);
  return mkdir(folder).then(() => list(folder), refusalFor);
};

export const target: ChooserDoor['target'] = async (folder, name) => {
  if (!isPlainName(name)) return { refusal: 'bad_name' };
  const path = join(folder, name);
  if (await isFolder(path)) return { path, holds: 'folder' };
  try {
    await access(folder, constants.W_OK);
    return { path, holds: (await stat(path).catch(() => null)) ? 'file' : 'nothing' };
  } catch (failure) {
    return refusalFor(failure);
  }
};

function isPlainName(name: string): boolean {
  const forbidden = process.platform === 'win32' ? /[\0-\x1f<>:"/\\|?*]/ : /[\0/]/;
  return !['', '.', '..'].includes(name) && !forbidden.test(name) && Buffer.byteLength(name) <= 255;
}

const refusals: Record<string, ChooserRefusal['refusal']> = {
  ENOENT: 'missing',
  ENOTDIR: 'missing',
  EACCES: 'forbidden',
  EPERM: 'forbidden',
  EROFS: 'forbidden',
  EEXIST: 'taken',
};

function refusalFor(failure: unknown): ChooserRefusal {
  return { refusal: refusals[errorCode(failure)] ?? 'failed' };
}
