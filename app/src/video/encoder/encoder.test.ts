import {
  chmodSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { encoderBuild } from '../../../../practice-platform/films/encoder-site.ts';
import { startPracticePlatform } from '../../../../practice-platform/index.ts';
import { findProgram } from '../../foundation/find-program.ts';
import type { EncoderSetup } from './encoder.ts';
import { run } from './run.ts';

let encoder: typeof import('./encoder.ts');
beforeEach(async () => {
  vi.resetModules(); // reset, because the module remembers the encoder that it found
  encoder = await import('./encoder.ts');
});

function makeFolder() {
  const folder = mkdtempSync(join(tmpdir(), 'encoder-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  return folder;
}

function program(folder: string, name: string, text: string) {
  mkdirSync(folder, { recursive: true });
  writeFileSync(join(folder, name), `#!/bin/sh\n${text}\n`);
  chmodSync(join(folder, name), 0o755);
  return join(folder, name);
}

/** A Windows computer without an encoder, and a platform from which one can be downloaded. */
async function withoutEncoder(...kinds: string[]) {
  const platform = await startPracticePlatform();
  onTestFinished(() => platform.stop());
  const folder = makeFolder();
  const setup: EncoderSetup = {
    system: 'win32',
    pinned: encoderBuild(platform.address, kinds, 'good'),
    archiveTool: findProgram('tar')!,
    toolsFolder: join(folder, 'tools', 'ffmpeg'),
  };
  vi.stubEnv('PATH', folder);
  onTestFinished(() => void vi.unstubAllEnvs());
  return { setup, tools: () => readdirSync(join(folder, 'tools')) };
}

test('the first program that runs is taken: the named one, the installed one, then that of the system', async () => {
  const folder = makeFolder();
  const setup = { system: 'linux', archiveTool: '', toolsFolder: join(folder, 'tools') } as const;
  const works = 'echo ffmpeg version 5.0; echo more';
  const named = program(join(folder, 'named'), 'ffmpeg', works);
  vi.stubEnv('QV_FFMPEG_PATH', named);
  vi.stubEnv('PATH', `${folder}/path:${process.env['PATH']}`);
  onTestFinished(() => void vi.unstubAllEnvs());
  program(join(folder, 'path'), 'ffmpeg', works);
  program(join(folder, 'path'), 'ffprobe', '');
  expect(await encoder.locate(setup)).toMatchObject({ source: 'path', version: 'ffmpeg version 5.0' });

  rmSync(join(folder, 'path'), { recursive: true });
  program(setup.toolsFolder, 'ffmpeg', 'echo something else');
  program(setup.toolsFolder, 'ffprobe', '');
  program(join(folder, 'named'), 'ffprobe', '');
  expect(await encoder.locate(setup)).toMatchObject({ source: 'env', ffmpeg: named });
});

test('without an encoder the owner is told to install one, and nothing is fetched', async () => {
  const { setup } = await withoutEncoder('good');
  const sentence = 'ffmpeg is not installed on this computer; install it';
  await expect(encoder.ensure({}, { ...setup, system: 'linux' })).rejects.toThrow(sentence);
  await expect(encoder.ensure({}, { ...setup, pinned: undefined })).rejects.toThrow(sentence);
});

test('the pinned build is installed once for all that want it, from the second address if need be', async () => {
  const { setup, tools } = await withoutEncoder('missing', 'good');
  const onProgress = vi.fn();
  const [one, other] = await Promise.all([encoder.ensure({ onProgress }, setup), encoder.ensure({}, setup)]);
  expect(one).toEqual(other);
  expect(one).toMatchObject({ source: 'installed', installed_now: true });
  expect(onProgress).toHaveBeenLastCalledWith(1);
  expect(tools()).toEqual(['ffmpeg']);
  expect(readdirSync(setup.toolsFolder).sort()).toEqual(['ffmpeg.exe', 'ffprobe.exe', 'source.json']);
  expect(JSON.parse(readFileSync(join(setup.toolsFolder, 'source.json'), 'utf8'))).toMatchObject(
    setup.pinned!,
  );
  expect(await encoder.ensure({}, setup)).toMatchObject({ installed_now: false });
});

test.each([
  ['changed', 'does not match the pinned build; it was deleted and not run'],
  ['oversized', 'larger than the pinned build'],
  ['missing', /^download 127\.0\.0\.1:\d+ -> HTTP 404$/],
])('an archive that is %s leaves nothing', async (kind, message) => {
  const { setup, tools } = await withoutEncoder(kind);
  await expect(encoder.ensure({}, setup)).rejects.toThrow(message);
  expect(tools()).toEqual([]);
});

test('an archive that lacks a program, or a cancelled installation, leaves nothing', async () => {
  const { setup, tools } = await withoutEncoder('without-ffprobe');
  const { origin } = new URL(setup.pinned!.urls[0]!);
  const lacking = { ...setup, pinned: encoderBuild(origin, ['without-ffprobe']) };
  await expect(encoder.ensure({}, lacking)).rejects.toThrow('did not contain ffmpeg and ffprobe');
  await expect(encoder.ensure({ signal: AbortSignal.abort() }, setup)).rejects.toThrow('cancelled');
  expect(tools()).toEqual([]);
  expect(existsSync(setup.toolsFolder)).toBe(false);
});

test('an installation that somebody else has just cancelled cancels no later one', async () => {
  const { setup, tools } = await withoutEncoder('good');
  const cancelled = expect(encoder.ensure({ signal: AbortSignal.abort() }, setup)).rejects.toThrow(
    'cancelled',
  );
  await new Promise(process.nextTick); // by then the first installation is cancelled, but its files aren't deleted yet
  expect(await encoder.ensure({}, setup)).toMatchObject({ source: 'installed', installed_now: true });
  await cancelled;
  expect(tools()).toEqual(['ffmpeg']);
});

test('a run reports its progress, and ends when it fails, takes too long or is cancelled', async () => {
  const folder = makeFolder();
  const onProgress = vi.fn();
  const fine = program(folder, 'fine', 'echo out_time_us=N/A; echo out_time_us=2500000; echo told >&2');
  expect(await run(fine, [], { onProgress })).toEqual({ code: 0, stderr: 'told\n' });
  expect(onProgress.mock.calls).toEqual([[2.5]]);
  const broken = program(folder, 'broken', 'for n in 1 2 3 4 5 6 7; do echo line $n >&2; done; exit 3');
  await expect(run(broken, [])).rejects.toThrow(
    'ffmpeg failed (3): line 2 | line 3 | line 4 | line 5 | line 6 | line 7',
  );
  const full = program(folder, 'full', 'echo Error closing file x: No space left on device >&2');
  await expect(run(full, [])).rejects.toThrow('No space left on device');
  const endless = program(folder, 'endless', 'exec sleep 60');
  await expect(run(endless, [], { timeoutMs: 50 })).rejects.toThrow('ffmpeg took too long');
  await expect(run(endless, [], { signal: AbortSignal.timeout(50) })).rejects.toMatchObject({
    cancelled: true,
  });
  await expect(run(join(folder, 'missing'), [])).rejects.toThrow('ENOENT');
});
