import { execFileSync } from 'node:child_process';
import { copyFileSync, existsSync, mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { film } from '../../../practice-platform/films/film-files.ts';
import { servedPlan } from '../../../practice-platform/films/plans.ts';
import { coloursAt, isNear, loudness, peaks } from '../../../tests/support/film-facts.ts';
import { openPracticeDevice } from '../../../tests/support/practice-actions.ts';
import { openLeftovers } from '../foundation/leftovers.ts';
import { realPath } from '../foundation/real-path.ts';
import { videoJobs, withJobFolder } from './job-folders.ts';
import { renderVideo } from './render.ts';

/** Renders videos without pages, so no browser is needed. */
async function openStudio() {
  const { shell, profile } = await openPracticeDevice();
  const folder = shell.app.folder('home');
  const approved = {
    placeOf: realPath,
    decide: () => ({ decision: 'allow', reason: '', mode: 'bypass' }) as const,
  };
  return {
    profile,
    made(name: string, ...args: string[]) {
      execFileSync('ffmpeg', ['-v', 'error', '-y', ...args, join(folder, name)]);
      return join(folder, name);
    },
    async render(plan: object) {
      const payload = servedPlan({ quality: '720p', exports: ['1:1'], fps: 30, grade: 'none', ...plan });
      const work = { id: '', agent_id: '', payload };
      const { outputs } = await renderVideo(
        work,
        join(folder, 'made'),
        approved,
        new AbortController().signal,
      );
      return outputs[0]!;
    },
  };
}

test('after many cuts a flash and its beep are still within one frame', { timeout: 120_000 }, async () => {
  const { render } = await openStudio();
  const cuts = Array.from({ length: 20 }, (_, at) => ({ from: 0.2 + at * 0.3137, to: 0.2713 + at * 0.3137 }));
  const scenes = [{ kind: 'footage', source: await film('flashes.mp4'), out: 7, cuts }];
  const { path, notes, duration_s } = await render({ scenes, loudness: false });
  const flashes = coloursAt(path, 0.5, 0.5).flatMap(([red], frame) => (red > 200 ? [frame] : []));
  const beeps = peaks(path, 1 / 30).flatMap((peak, frame) => (peak > 0.3 ? [frame] : []));
  expect(flashes.length).toBeGreaterThan(3);
  for (const flash of flashes)
    expect(
      beeps.some((beep) => Math.abs(beep - flash) <= 1),
      `${flash}`,
    ).toBe(true);
  expect(duration_s).toBeCloseTo(7 - 20 * 0.0713, 1);
  expect(notes).toEqual(['scene 1: 1.426s of flashes.mp4 removed (cuts and silences), 21 pieces kept']);
});

test(
  'music steps back under the voice, and the whole is as loud as wished',
  { timeout: 120_000 },
  async () => {
    const { render, made } = await openStudio();
    const source = made(
      'voice.wav',
      '-f',
      'lavfi',
      '-i',
      "aevalsrc='if(lt(mod(t,4),2),0.4*sin(2*PI*3000*t),0)':d=8:s=48000",
    );
    const music = made('music.wav', '-f', 'lavfi', '-i', 'sine=f=200:d=3');
    const plan = {
      scenes: [{ kind: 'image', source: await film('photo.jpg'), duration: 8 }],
      voiceover: { source },
      music: { source: music, volume: 1, fade_in: 0, fade_out: 0 },
    };
    const { path } = await render(plan);
    expect(Math.abs(loudness(path) + 14)).toBeLessThan(1);
    const low = made('low.wav', '-i', path, '-vn', '-af', 'lowpass=f=500,lowpass=f=500,lowpass=f=500');
    const heard = peaks(low, 0.5);
    expect(heard[2]! * 2).toBeLessThan(heard[7]!);
  },
);

test('scenes of every kind join, and black stretches are reported', { timeout: 120_000 }, async () => {
  const { render, made } = await openStudio();
  const plain = (colour: string) =>
    made(`${colour}.mp4`, '-f', 'lavfi', '-i', `color=${colour}:s=640x360:r=25:d=2`, '-pix_fmt', 'yuv420p');
  const gif = made('moving.gif', '-f', 'lavfi', '-i', 'testsrc=s=64x64:r=5:d=1');
  const photo = made(
    'photo.png',
    '-f',
    'lavfi',
    '-i',
    'color=0x00b050:s=64x64,format=rgb24',
    '-frames:v',
    '1',
  );
  const pattern = photo.replace('photo', 'p%d'); // the encoder would read "%d" as a number pattern
  copyFileSync(photo, pattern);
  const many = Array.from({ length: 200 }, (_, at) => ({
    start: at / 400,
    end: 1,
    scale: 1.001,
    x: at / 200,
  }));
  const { path, notes, duration_s } = await render({
    fps: 12,
    transition: { type: 'wipeleft', duration: 0.25 },
    scenes: [
      { kind: 'image', source: pattern, duration: 1, motion: 'none' },
      { kind: 'footage', source: plain('red'), speed: 2, fit: 'cover', zooms: many },
      { kind: 'footage', source: plain('black'), fit: 'contain' },
      { kind: 'image', source: gif, duration: 1 },
    ],
  });
  expect(duration_s).toBeCloseTo(5 - 3 * 0.25, 2);
  expect(notes).toEqual([
    expect.stringMatching(/^1:1: black for 1\.\d+–3\.\d+s — check whether that is intended$/),
  ]);
  const colours = coloursAt(path, 0.5, 0.5);
  expect(isNear(colours[2]!, [0, 176, 80])).toBe(true);
  expect(isNear(colours[14]!, [255, 0, 0])).toBe(true);
  const wiped = [0.5, 0.9].map((x) => !isNear(coloursAt(path, x, 0.5)[10]!, [0, 176, 80]));
  expect(wiped).toEqual([false, true]);
});

test('after a kill of the app, the next start deletes what a render left', async () => {
  const { profile } = await openStudio();
  openLeftovers(profile);
  let folder = '';
  void withJobFolder('render', (made) => {
    folder = made;
    mkdirSync(join(made, 'e0'));
    return new Promise(() => {});
  });
  await expect.poll(() => folder && existsSync(folder)).toBe(true);
  openLeftovers(profile);
  await videoJobs.clear();
  expect(existsSync(folder)).toBe(false);
});
