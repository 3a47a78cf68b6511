/** Saves files from the platform on this computer, under safe names, and opens them. */
import { lstat, mkdir, realpath, stat } from 'node:fs/promises';
import { dirname, extname, isAbsolute, join } from 'node:path';
import { atomicWrite } from '../foundation/atomic-write.ts';
import { errorCode, unlessMissing } from '../foundation/file-errors.ts';
import { fittingName } from '../foundation/fitting-name.ts';
import { cut } from '../shared/cut.ts';
import { messageOf } from '../shared/error-mark.ts';
import { opensWithItsProgram } from '../shared/openable-files.ts';
import type { Opened } from '../shared/records/media.ts';
import { shell } from '../shell/index.ts';

const LONGEST_NAME = 160;

/** A file name that is valid on every system and can't lead into another folder. */
export function safeFileName(given: unknown, otherwise: string): string {
  const last = String(given ?? '').replace(/^.*[/\\]/s, '');
  const name = cut(last.replace(/[<>:"|?*\0-\x1f]/g, '_'), LONGEST_NAME);
  return /^\.{0,2}$/.test(name) ? otherwise : fittingName(name, ' (9999)'.length);
}

/** The path that the owner chooses; null if they cancel. */
export function askWhereToSave(name: string): Promise<string | null> {
  return shell.desktop.dialogs.save(join(shell.app.folder('downloads'), name));
}

/** Saves at a path that the owner chose, and replaces an existing file. */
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

/** Saves a file in the folder without replacing another: if the name is taken, the file becomes "name (1).ext". */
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
      if (errorCode(failure) !== 'EEXIST') throw failure; // another save has just taken the name
    }
  }
}

/** Opens documents, pictures, sounds and videos. Other files are only shown in their folder. */
export function openSaved(path: string): Promise<Opened> {
  return withSavedFile(path, async () => {
    // checks both names, since a link may have another ending than its target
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
