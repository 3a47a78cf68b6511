/** Finds ffmpeg and ffprobe on this computer, or installs the build that this app was released with. */
import { existsSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { findProgram, windowsProgram } from '../../foundation/find-program.ts';
import { shell } from '../../shell/index.ts';
import { install } from './installation.ts';
import { pinnedBuild, type PinnedBuild } from './pinned-build.ts';
import { cancelled, printed } from './run.ts';

export interface EncoderInfo {
  ffmpeg: string;
  ffprobe: string;
  /** The first line of what it says of itself. */
  version: string;
  source: 'env' | 'installed' | 'path';
}

export type EnsuredEncoder = EncoderInfo & { installed_now: boolean };

/** All that differs between computers and builds. */
export interface EncoderGround {
  system: NodeJS.Platform;
  pinned?: PinnedBuild;
  archiveTool: string;
  toolsFolder: string;
}

interface EnsureOptions {
  signal?: AbortSignal;
  /** The fraction of the download. */
  onProgress?(fraction: number): void;
}

const VERSION_MS = 15_000;

/** It is looked for only until it was found once. */
let remembered: EncoderInfo | undefined;
let installation: ReturnType<typeof beginInstallation> | undefined;

const ownGround = (): EncoderGround => ({
  system: process.platform,
  pinned: pinnedBuild(),
  archiveTool: process.env['SystemRoot'] ? windowsProgram('System32/tar.exe') : (findProgram('tar') ?? 'tar'),
  toolsFolder: join(shell.app.folder('profile'), 'tools', 'ffmpeg'),
});

/** Never downloads. */
export async function locate({ system, toolsFolder } = ownGround()): Promise<EncoderInfo | undefined> {
  if (remembered && existsSync(remembered.ffmpeg)) return remembered;
  const ending = system === 'win32' ? '.exe' : '';
  const besides = (ffmpeg: string) => join(dirname(ffmpeg), `ffprobe${ending}`);
  const named = process.env['QV_FFMPEG_PATH'];
  const onPath = findProgram('ffmpeg');
  const candidates: Omit<EncoderInfo, 'version'>[] = [
    ...(named ? [{ ffmpeg: named, ffprobe: besides(named), source: 'env' as const }] : []),
    {
      ffmpeg: join(toolsFolder, `ffmpeg${ending}`),
      ffprobe: join(toolsFolder, `ffprobe${ending}`),
      source: 'installed',
    },
    ...(onPath
      ? [{ ffmpeg: onPath, ffprobe: findProgram('ffprobe') ?? besides(onPath), source: 'path' as const }]
      : []),
  ];
  for (const candidate of candidates) {
    if (!existsSync(candidate.ffmpeg) || !existsSync(candidate.ffprobe)) continue;
    const version = await versionOf(candidate.ffmpeg);
    if (version) return (remembered = { ...candidate, version });
  }
  return undefined;
}

export async function ensure(
  { signal = new AbortController().signal, onProgress }: EnsureOptions = {},
  ground = ownGround(),
): Promise<EnsuredEncoder> {
  const found = await locate(ground);
  if (found) return { ...found, installed_now: false };
  const { system, pinned } = ground;
  if (system !== 'win32' || !pinned)
    throw new Error(
      'ffmpeg is not installed on this computer; install it (e.g. from your package manager) and try again',
    );

  installation ??= beginInstallation(ground, pinned);
  await installation.follow(signal, onProgress);
  remembered = undefined;
  const installed = await locate(ground);
  if (!installed) throw new Error('ffmpeg was installed but does not run on this computer');
  return { ...installed, installed_now: true };
}

/** All that want it at the same time share one, which is given up only when none of them waits any more. */
function beginInstallation({ system, ...ground }: EncoderGround, pinned: PinnedBuild) {
  const given = new AbortController();
  const listeners = new Set<(fraction: number) => void>();
  let waiting = 0;
  const programs = ['ffmpeg', 'ffprobe'].map((name) => (system === 'win32' ? `${name}.exe` : name));
  const done = install({
    ...ground,
    pinned,
    programs,
    signal: given.signal,
    onProgress: (fraction) => listeners.forEach((hear) => hear(fraction)),
  }).finally(() => (installation = undefined));

  return {
    async follow(signal: AbortSignal, onProgress: (fraction: number) => void = () => {}) {
      const hear = (fraction: number) => onProgress(fraction);
      listeners.add(hear);
      waiting++;
      let leave = () => {};
      const left = new Promise<never>((_, reject) => (leave = () => reject(cancelled())));
      signal.addEventListener('abort', leave);
      if (signal.aborted) leave();
      try {
        await Promise.race([done, left]);
      } finally {
        signal.removeEventListener('abort', leave);
        listeners.delete(hear);
        if (--waiting === 0) given.abort();
        if (signal.aborted && waiting === 0) await done.catch(() => {}); // so that nothing of it is left either
      }
    },
  };
}

/** Empty when it doesn't run, or is something else. */
async function versionOf(ffmpeg: string): Promise<string> {
  const text = await printed(ffmpeg, ['-hide_banner', '-version'], VERSION_MS).catch(() => '');
  return /ffmpeg version/i.test(text) ? text.split('\n', 1)[0]!.trim() : '';
}
