/** Files from the platform on the owner's computer: their names, their places, and what a click on one may do. */
import { lstat, mkdir, realpath, stat } from 'node:fs/promises';
import { dirname, extname, isAbsolute, join } from 'node:path';
import { atomicWrite } from '../foundation/atomic-write.ts';
import { errorCode, unlessMissing } from '../foundation/file-errors.ts';
import { cut } from '../shared/cut.ts';
import { messageOf } from '../shared/error-mark.ts';
import { opensWithItsProgram } from '../shared/openable-files.ts';
import type { Opened } from '../shared/records/media.ts';
import { shell } from '../shell/index.ts';

const LONGEST_NAME = 160;
/** What file systems take, less room for a number. Letters of most scripts count two or three times. */
const LONGEST_NAME_BYTES = 255 - ' (9999)'.length;

/** The last part of `given` as a name that every system takes and that leads into no other folder. */
export function safeFileName(given: unknown, otherwise: string): string {
  const last = String(given ?? '').replace(/^.*[/\\]/s, '');
  const name = cut(last.replace(/[<>:"|?*\0-\x1f]/g, '_'), LONGEST_NAME);
  if (/^\.{0,2}$/.test(name)) return otherwise;
  const ending = /\.\w{1,10}$/.exec(name)?.[0] ?? '';
  const letters = [...name.slice(0, name.length - ending.length)];
  while (Buffer.byteLength(letters.join('') + ending) > LONGEST_NAME_BYTES) letters.pop();
  return letters.join('') + ending;
}

/** Null when the owner cancels. */
export function askWhereToSave(name: string): Promise<string | null> {
  return shell.desktop.dialogs.save(join(shell.app.folder('downloads'), name));
}

/** At a place the owner chose: what stands there is replaced whole or not at all. */
export async function saveAt(path: string, bytes: Uint8Array): Promise<string> {
  await mkdir(dirname(path), { recursive: true });
  await atomicWrite(path, bytes, { overwrite: true });
  return path;
}

export async function saveInDownloads(name: string, bytes: Uint8Array): Promise<string> {
  const folder = shell.app.folder('downloads');
  await mkdir(folder, { recursive: true });
  return saveInFolder(folder, name, bytes);
}

/** Never over another file: a name that is taken becomes "name (1).ext". */
export async function saveInFolder(folder: string, name: string, bytes: Uint8Array): Promise<string> {
  const ending = extname(name);
  const stem = name.slice(0, name.length - ending.length);
  for (let copy = 0; ; copy++) {
    const path = join(folder, copy ? `${stem} (${copy})${ending}` : name);
    if (await unlessMissing(lstat(path))) continue;
    try {
      await atomicWrite(path, bytes);
      return path;
    } catch (failure) {
      if (errorCode(failure) !== 'EEXIST') throw failure; // else another save was quicker
    }
  }
}

/** Opens a document, picture, sound or video with its program. Any other file is shown in its folder. */
export function openSaved(path: string): Promise<Opened> {
  return withSavedFile(path, async () => {
    // a link may carry another ending than the file it leads to
    if ([path, await realpath(path)].every(opensWithItsProgram)) {
      await shell.desktop.openPath(path);
      return { ok: true };
    }
    await shell.desktop.showInFolder(path);
    return { ok: true, shown: true };
  });
}

export function showSaved(path: string): Promise<Opened> {
  return withSavedFile(path, async () => {
    await shell.desktop.showInFolder(path);
    return { ok: true };
  });
}

async function withSavedFile(path: string, use: () => Promise<Opened>): Promise<Opened> {
  try {
    const found = path && isAbsolute(path) ? await unlessMissing(stat(path)) : undefined;
    return found?.isFile() ? await use() : { ok: false, reason: 'file not found' };
  } catch (failure) {
    return { ok: false, reason: messageOf(failure) };
  }
}
