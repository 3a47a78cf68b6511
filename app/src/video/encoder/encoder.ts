/** Finds ffmpeg and ffprobe on this computer, or downloads and installs the build that this release names. */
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
  /** The first line of the program's version text. */
  version: string;
  source: 'env' | 'installed' | 'path';
}

export type EnsuredEncoder = EncoderInfo & { installed_now: boolean };

/** What differs between computers and releases. */
export interface EncoderSetup {
  system: NodeJS.Platform;
  pinned?: PinnedBuild;
  archiveTool: string;
  toolsFolder: string;
}

interface EnsureOptions {
  signal?: AbortSignal;
  /** `fraction`: how much is downloaded. */
  onProgress?(fraction: number): void;
}

const VERSION_MS = 15_000;

/** The encoder, once it has been found. */
let remembered: EncoderInfo | undefined;
let installation: ReturnType<typeof beginInstallation> | undefined;

const ownSetup = (): EncoderSetup => ({
  system: process.platform,
  pinned: pinnedBuild(),
  archiveTool: process.env['SystemRoot'] ? windowsProgram('System32/tar.exe') : (findProgram('tar') ?? 'tar'),
  toolsFolder: join(shell.app.folder('profile'), 'tools', 'ffmpeg'),
});

/** Finds an installed encoder. Never downloads one. */
export async function locate({ system, toolsFolder } = ownSetup()): Promise<EncoderInfo | undefined> {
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
  setup = ownSetup(),
): Promise<EnsuredEncoder> {
  const found = await locate(setup);
  if (found) return { ...found, installed_now: false };
  const { system, pinned } = setup;
  if (system !== 'win32' || !pinned)
    throw new Error(
      'ffmpeg is not installed on this computer; install it (e.g. from your package manager) and try again',
    );

  installation ??= beginInstallation(setup, pinned);
  await installation.follow(signal, onProgress);
  remembered = undefined;
  const installed = await locate(setup);
  if (!installed) throw new Error('ffmpeg was installed but does not run on this computer');
  return { ...installed, installed_now: true };
}

/** Installs the encoder once for all callers that wait for it. Stops when all of them have cancelled. */
function beginInstallation({ system, ...setup }: EncoderSetup, pinned: PinnedBuild) {
  const given = new AbortController();
  const listeners = new Set<(fraction: number) => void>();
  let waiting = 0;
  const programs = ['ffmpeg', 'ffprobe'].map((name) => (system === 'win32' ? `${name}.exe` : name));
  const done = install({
    ...setup,
    pinned,
    programs,
    signal: given.signal,
    onProgress: (fraction) => listeners.forEach((hear) => hear(fraction)),
  });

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
        if (--waiting === 0) {
          given.abort();
          installation = undefined; // whoever asks from now on needs one that isn't cancelled
        }
        // the last caller to cancel waits until the installation's files are deleted
        if (signal.aborted && waiting === 0) await done.catch(() => {});
      }
    },
  };
}

/** The program's version text; empty if the program doesn't run or isn't ffmpeg. */
async function versionOf(ffmpeg: string): Promise<string> {
  const text = await printed(ffmpeg, ['-hide_banner', '-version'], VERSION_MS).catch(() => '');
  return /ffmpeg version/i.test(text) ? text.split('\n', 1)[0]!.trim() : '';
}
