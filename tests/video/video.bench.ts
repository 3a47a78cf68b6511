// How much time a video takes beyond the browser's screenshots and the encoder's own work.
import { execFile, spawn } from 'node:child_process';
import { mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { PassThrough } from 'node:stream';
import { realPath } from '../../app/src/foundation/real-path.ts';
import { openPlatformClient } from '../../app/src/platform/request.ts';
import { findBrowser } from '../../app/src/shell/browser/find-browser.mjs';
import { openShell } from '../../app/src/shell/open-shell.ts';
import { renderFrames } from '../../app/src/video/pages/page-frames.ts';
import { renderVideo } from '../../app/src/video/render.ts';
import { servedPlan } from '../../practice-platform/films/plans.ts';
import { startPracticePlatform } from '../../practice-platform/index.ts';
import { bridgeCalls } from '../support/bridge-calls.ts';
import { buildFolder } from '../support/build-folder.ts';
import { median, times, type Figure } from '../support/figure.ts';
import { startPracticeApp } from '../support/practice-app.ts';
import { makePracticeComputer } from '../support/practice-computer.ts';
import { openSignedIn } from '../support/signed-in-profile.ts';

const films = '/api/uploads/films';
const photo = { kind: 'image', source: `${films}/photo.jpg`, duration: 2 };
const footage = { kind: 'footage', source: `${films}/footage.mp4`, out: 3 };
/** Long enough that the time depends on the frames, not on the start of the browser and the encoder. */
const page = {
  kind: 'html',
  duration: 6,
  html: `<style>body { margin: 0; background: linear-gradient(#f2c078, #8c4a1f) } p { font: 8vh sans-serif; animation: a 6s linear }
    @keyframes a { to { translate: 0 60vh } }</style><p>Fresh bread`,
};
const captions = {
  words: 'Good morning from the bakery. Today the rye bread is fresh.'
    .split(' ')
    .map((text, index) => [text, index * 0.25, index * 0.25 + 0.2]),
};

export async function measure(): Promise<Figure[]> {
  const platform = await startPracticePlatform();
  const computer = makePracticeComputer();
  try {
    const studio = await openStudio(platform, computer);
    const figures = [await pageFigure(studio), await footageFigure(studio), await captionsFigure(studio)];
    await studio.stop();
    return [...figures, await bridgeFigure()];
  } finally {
    await platform.stop();
    computer.remove();
  }
}

type Studio = Awaited<ReturnType<typeof openStudio>>;

/**
 * Starts the part of the app that opens browsers (`shell/`), and logs every command to the encoder, so that the bench
 * can run it again alone.
 */
async function openStudio(
  platform: Awaited<ReturnType<typeof startPracticePlatform>>,
  { profile, home }: ReturnType<typeof makePracticeComputer>,
) {
  const { shell, stop } = openShell({
    buildFolder,
    ...{ name: 'practice', title: 'Practice', headless: true },
    browserProgram: findBrowser() ?? '',
    ownChooser: async () => [],
  });
  shell.app.moveProfile(profile);
  await shell.app.ready();
  openSignedIn(shell, platform);
  openPlatformClient();

  const programs = join(home, 'encoder');
  const log = join(home, 'commands');
  mkdirSync(programs);
  const noting = `#!/bin/bash\nprintf '%q ' "$@" >> '${log}'; echo >> '${log}'\nexec /usr/bin/ffmpeg "$@"\n`;
  writeFileSync(join(programs, 'ffmpeg'), noting, { mode: 0o755 });
  writeFileSync(join(programs, 'ffprobe'), '#!/bin/sh\nexec /usr/bin/ffprobe "$@"\n', { mode: 0o755 });
  process.env['QV_FFMPEG_PATH'] = join(programs, 'ffmpeg');
  process.env['QV_VIDEO_KEEP_JOBS'] = '1';

  return {
    stop,
    /** Renders a video. Resolves with the encoder's commands and the folder in which they can run again. */
    async render(plan: object) {
      rmSync(log, { force: true });
      rmSync(join(profile, 'video-jobs'), { recursive: true, force: true });
      const work = { id: 'bench', agent_id: '', payload: servedPlan({ exports: ['9:16'], ...plan }) };
      const approved = {
        placeOf: realPath,
        decide: () => ({ decision: 'allow', reason: '', mode: 'bypass' }) as const,
      };
      const since = performance.now();
      await renderVideo(work, join(home, 'Videos'), approved, new AbortController().signal);
      const ms = performance.now() - since;
      const commands = readFileSync(log, 'utf8')
        .split('\n')
        .filter((line) => line.includes('-progress'));
      const jobs = join(profile, 'video-jobs');
      return { ms, commands, folder: join(jobs, readdirSync(jobs)[0]!, 'e0') };
    },
  };
}

/** How many milliseconds these commands take without the app. Each writes its output file again. */
async function encoderAlone(commands: string[], pictures: Buffer[] = []) {
  const since = performance.now();
  for (const command of commands) {
    const child = spawn('bash', ['-c', `exec /usr/bin/ffmpeg ${command}`], {
      stdio: ['pipe', 'ignore', 'ignore'],
    });
    const ended = new Promise((resolve) => child.once('close', resolve));
    child.stdin.on('error', () => {});
    const input = new PassThrough();
    input.pipe(child.stdin);
    if (command.includes('pipe:0')) for (const picture of pictures) input.write(picture);
    input.end();
    await ended;
  }
  return performance.now() - since;
}

async function capture(file: string, seconds: number, fps: number, transparent = false) {
  const pictures: Buffer[] = [];
  const pageFiles = { assets: new Map<string, string>(), refused: new Set<string>() };
  const since = performance.now();
  await renderFrames({
    ...{ pageFiles, page: file, width: 1080, height: 1920, seconds, fps, transparent },
    onFrame: (picture) => void pictures.push(picture),
  });
  return { pictures, ms: performance.now() - since };
}

const pageIn = (folder: string, name: string) =>
  join(
    folder,
    readdirSync(folder).find((file) => file.startsWith(name))!,
  );

async function pageFigure({ render }: Studio): Promise<Figure> {
  const fps = 12;
  const frames = fps * page.duration;
  await render({ fps, scenes: [{ ...page, duration: 0.1 }] }); // the first video also starts the browser
  const { folder } = await render({ fps, scenes: [page] });
  const bare = await capture(pageIn(folder, 'page'), page.duration, fps);
  const { ms: whole, commands } = await render({ fps, scenes: [page] });
  const rest = await encoderAlone(commands.filter((command) => !command.includes('pipe:0')));
  const perSecond = (ms: number) => (1000 * frames) / ms;
  const beside = perSecond(bare.ms);
  return {
    name: 'frames of a page into the encoder, 1080 × 1920',
    ...{ unit: 'a second', value: perSecond(whole - rest), beside, mark: { atLeast: 0.8 * beside } },
  };
}

async function footageFigure({ render }: Studio): Promise<Figure> {
  const { ms, commands } = await render({ scenes: [footage, photo], transition: 'fade' });
  const alone = await encoderAlone(commands);
  return { name: 'rendering footage and an image', unit: 'ms', value: ms, ...times(1.15, alone) };
}

async function captionsFigure({ render }: Studio): Promise<Figure> {
  const fps = 12;
  const { ms, commands, folder } = await render({ fps, scenes: [footage], captions });
  const layer = await capture(pageIn(folder, 'layer'), 3, fps, true);
  const alone = await encoderAlone(commands, layer.pictures);
  return { name: 'rendering captions', unit: 'ms', value: ms, ...times(1.25, layer.ms + alone) };
}

async function bridgeFigure(): Promise<Figure> {
  const app = await startPracticeApp();
  await app.mainView();
  await app.qv2.permissionsSetMode('bypass');
  const source = 'testsrc2=s=1080x1920:r=30';
  const alone = execFile('ffmpeg', [
    '-v',
    'error',
    '-f',
    'lavfi',
    '-i',
    source,
    '-f',
    'null',
    '-c:v',
    'libx264',
    '-',
  ]);
  const beside = median(await bridgeCalls(app.page, { count: 500 }));
  alone.kill();
  const { outcome } = app.platform.queueAction({
    kind: 'video_render',
    payload: servedPlan({ scenes: [{ ...page, duration: 10 }], fps: 12 }),
  });
  await app.page.locator('.video-pane progress').waitFor();
  const value = median(await bridgeCalls(app.page, { count: 500 }));
  void outcome;
  await app.stop();
  return { name: 'bridge call during a render, median', unit: 'ms', value, ...times(3, beside) };
}
