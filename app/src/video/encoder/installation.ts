/** Downloads the encoder's archive, checks its digest, and keeps only the programs `ffmpeg` and `ffprobe`. */
import { createHash } from 'node:crypto';
import { chmod, copyFile, mkdir, mkdtemp, open, readdir, rename, rm, writeFile } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { leftovers } from '../../foundation/leftovers.ts';
import { receiveFile } from '../../foundation/received-file.ts';
import { requestOutside } from '../../platform/request.ts';
import { messageOf } from '../../shared/error-mark.ts';
import type { PinnedBuild } from './pinned-build.ts';
import { printed } from './run.ts';

interface Installing {
  pinned: PinnedBuild;
  toolsFolder: string;
  programs: string[];
  /** The path of a program that unpacks a zip with "-xf archive -C folder". */
  archiveTool: string;
  signal: AbortSignal;
  onProgress(fraction: number): void;
}

const UNPACK_MS = 300_000;
export const encoderStagings = leftovers<string>('encoder-staging', async (folder) => {
  if (basename(folder).startsWith('ffmpeg-staging-')) await removeStaging(folder);
});

/** Installs ffmpeg and ffprobe. The archive and its folder are deleted, also after a failure. */
export async function install(installing: Installing) {
  const { pinned, toolsFolder, programs, archiveTool } = installing;
  await mkdir(dirname(toolsFolder), { recursive: true });
  const staging = await mkdtemp(`${toolsFolder}-staging-`);
  const note = encoderStagings.note(staging);
  try {
    const archive = join(staging, 'ffmpeg.zip');
    if ((await downloadAny(archive, installing)) !== pinned.sha256)
      throw new Error('the downloaded ffmpeg does not match the pinned build; it was deleted and not run');
    await printed(archiveTool, ['-xf', archive, '-C', staging], UNPACK_MS).catch((failure: unknown) => {
      throw new Error(`unpacking ffmpeg failed: ${messageOf(failure)}`);
    });
    const found = await Promise.all(programs.map((name) => findFile(staging, name)));
    if (!found.every((path) => path !== undefined))
      throw new Error('the ffmpeg package did not contain ffmpeg and ffprobe');

    await mkdir(toolsFolder, { recursive: true });
    for (const [index, path] of found.entries()) {
      const place = join(toolsFolder, programs[index]!);
      await copyFile(path, `${place}.new`);
      await chmod(`${place}.new`, 0o755);
      await rename(`${place}.new`, place);
    }
    const source = { ...pinned, installed_at: new Date().toISOString() };
    await writeFile(join(toolsFolder, 'source.json'), JSON.stringify(source, null, 2));
  } finally {
    await removeStaging(staging);
    note.drop();
  }
}

const removeStaging = (folder: string) => rm(folder, { recursive: true, force: true, maxRetries: 5 });

async function downloadAny(target: string, installing: Installing): Promise<string> {
  let last: unknown;
  for (const address of installing.pinned.urls) {
    try {
      return await download(address, target, installing);
    } catch (failure) {
      if (installing.signal.aborted) throw failure;
      last = failure;
      await rm(target, { force: true });
    }
  }
  throw last;
}

/** Downloads the archive into `target` and returns its digest. */
async function download(address: string, target: string, { pinned, signal, onProgress }: Installing) {
  const answer = await requestOutside(address, { signal });
  if (!answer.ok) {
    await answer.body?.cancel();
    throw new Error(`download ${new URL(address).host} -> HTTP ${answer.status}`);
  }
  const digest = createHash('sha256');
  await receiveFile(answer, await open(target, 'wx', 0o600), {
    most: pinned.bytes + 1024,
    tooLarge: 'the download is larger than the pinned build',
    onBytes(piece, received) {
      digest.update(piece);
      onProgress(received / pinned.bytes);
    },
  });
  return digest.digest('hex');
}

/** Finds the first file with this name, in any letter case and at any depth. */
async function findFile(folder: string, name: string): Promise<string | undefined> {
  for (const entry of await readdir(folder, { withFileTypes: true })) {
    const path = join(folder, entry.name);
    if (entry.isFile() && entry.name.toLowerCase() === name) return path;
    const below = entry.isDirectory() && (await findFile(path, name));
    if (below) return below;
  }
  return undefined;
}
