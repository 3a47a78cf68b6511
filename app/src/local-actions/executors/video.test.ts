import { execFileSync } from 'node:child_process';
import { copyFileSync, existsSync, mkdirSync, readdirSync, readFileSync, rmSync, symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { film } from '../../../../practice-platform/films/film-files.ts';
import { servedPlan } from '../../../../practice-platform/films/plans.ts';
import { openActions } from '../../../../tests/support/practice-actions.ts';
import { sha256 } from '../../foundation/file-digest.ts';
import { addRule, setMode } from '../../permissions/policy-changes.ts';
import type { ActionRow } from '../../shared/records/action.ts';
import type { VideoProbeResult } from '../../video/probe.ts';
import { currentState } from '../approval-sheet.ts';
import { forgetStoppedRuns, noteRunStopped } from '../still-wanted.ts';

vi.setConfig({ testTimeout: 60_000 }); // videos take long on a busy computer

async function openStudio() {
  const rows: ActionRow[] = [];
  const actions = await openActions({ ownerFiles: { record: (row) => rows.push(row) } });
  const folder = join(actions.shell.app.folder('home'), 'films');
  const videos = join(folder, 'made');
  mkdirSync(folder);
  const footage = join(folder, 'footage.mp4');
  copyFileSync(await film('footage.mp4'), footage);
  /** A short plan without pages, so that no browser is needed. */
  const plan = (more: object = {}, scene: object = {}) => ({
    scenes: [{ kind: 'footage', source: footage, out: 0.5, grade: 'none', ...scene }],
    quality: '720p',
    fps: 12,
    filename: 'bread',
    exports: ['1:1'],
    ...more,
  });
  const leftBehind = () =>
    ['video-jobs', 'leftovers'].flatMap((name) => {
      const place = join(actions.profile, name);
      return existsSync(place) ? readdirSync(place) : [];
    });
  return {
    ...actions,
    ...{ folder, videos, footage, plan, leftBehind, rows },
    render: (wanted: object, payload: object = {}) =>
      actions.ask('video_render', {
        ...servedPlan(wanted),
        ...{ output_dir: videos, sources: [footage], filename: 'bread' },
        ...payload,
      }),
  };
}

test('one card names folder, length, aspects and every file, and the video is made as it says', async () => {
  const { answer, render, plan, videos, footage, folder, heard, leftBehind, rows } = await openStudio();
  const link = join(folder, 'link.mp4');
  symlinkSync(footage, link);
  const said = { title: 'Fresh bread', seconds: 0.6, exports: ['1:1', '9:16'], upload: true };
  const asked = render(plan({ exports: ['1:1', '9:16'] }), { ...said, sources: [footage, link] });
  expect(await answer({ choice: 'allow' })).toMatchObject({
    subject: `Fresh bread → ${videos}\n~1s · 1:1 + 9:16`,
    detail: `${footage}\n${link} → ${footage}`,
    note_keys: ['perm_video_render_note', 'perm_video_upload_note'],
  });

  const { status, result } = await asked;
  expect([status, readdirSync(videos).sort()]).toEqual(['completed', ['bread 1x1.mp4', 'bread 9x16.mp4']]);
  expect(result).toMatchObject({
    outputs: [
      { width: 720, height: 720, fps: 12, duration_s: 0.5, has_audio: true, captions: null },
      { width: 720, height: 1280, view_url: expect.stringMatching(/^qvvideo:\/\/v\/[\da-f]{24}\.mp4$/) },
    ],
    output_dir: videos,
    upload: { download_url: expect.stringContaining('/bread%201x1.mp4') },
  });
  expect(heard('action:done')).toMatchObject([
    { video: { outputs: [{ view_url: expect.stringMatching(/^http:.*\/videos\/[\da-f]{24}\.mp4$/) }, {}] } },
  ]);
  const path = join(videos, 'bread 1x1.mp4');
  const made = { saved_path: path, created_new: true, sha256_after: sha256(readFileSync(path)) };
  expect(rows).toMatchObject([made]);
  expect(leftBehind()).toEqual([]);
});

test('a plan that is more than its card said, or wrong, writes nothing', async () => {
  const { render, plan, videos, footage, folder } = await openStudio();
  setMode('bypass');
  const other = join(folder, 'other.mp4');
  copyFileSync(footage, other);
  const { plan_sha256 } = servedPlan(plan());
  addRule({ effect: 'deny', kind: 'video_render', pattern: join(videos, 'secret.mp4') });
  for (const [wanted, payload, error] of [
    [
      plan({ fps: 13 }),
      { plan_sha256 },
      'the plan on the platform is not the plan the approval card described',
    ],
    [plan(), { plan_sha256: undefined }, 'is not the plan the approval card described'],
    [plan({}, { source: other }), {}, `the plan reads ${other}, which the approval card did not list`],
    [plan({ assets: { a: footage.toUpperCase() } }), {}, 'which the approval card did not list'],
    [plan({ assets: { a: folder } }), { sources: [footage, folder] }, 'cannot read films: it is not a file'],
    [plan({}, { out: 0 }), {}, 'scenes[0]: out must be after in'],
    [plan({ filename: 'secret' }), {}, `this computer's permissions refuse writing ${videos}/secret.mp4`],
    [plan({ captions: {} }), {}, 'the plan sends audio to the platform, which the approval card did not say'],
    [plan(), { plan_url: '/api/auth/me' }, 'the plan address is not a platform file of this account'],
    [plan(), { plan_url: '/api/uploads/%2e%2e/auth/me' }, 'the plan address is not a platform file'],
    [plan(), { plan_url: '/api/uploads/404.json' }, 'could not fetch the plan: HTTP 404'],
  ] as const) {
    expect(await render(wanted, payload)).toMatchObject({
      status: 'failed',
      error: expect.stringContaining(error),
    });
  }
  expect(existsSync(videos)).toBe(false);
});

test('a source is what the card listed, or a platform file, or public', async () => {
  const { render, plan, footage, folder, answer, leftBehind, videos } = await openStudio();
  const bent = join(folder, 'bent.mp4');
  symlinkSync(footage, bent);
  const asked = render(plan({}, { source: bent }), { sources: [bent] });
  await answer({ choice: 'allow' });
  expect(await asked).toMatchObject({ status: 'completed' });

  const waiting = render(plan({}, { source: bent }), { sources: [bent] });
  await expect.poll(() => currentState().item?.detail).toContain(bent);
  rmSync(bent);
  symlinkSync(await film('flashes.mp4'), bent);
  await answer({ choice: 'allow' });
  expect((await waiting).error).toContain('which the approval card did not list');

  setMode('bypass');
  for (const [source, error] of [
    ['/api/auth/me', 'not a platform file: /api/auth/me'],
    ['/api/uploads/%2e%2e/auth/me', 'not a platform file'],
    ['https://127.0.0.1/a.mp4', 'only public https addresses can be fetched: https://127.0.0.1/a.mp4'],
    ['/api/uploads/404.mp4', 'could not fetch /api/uploads/404.mp4: HTTP 404'],
    ['/api/uploads/elsewhere.mp4', 'could not fetch /api/uploads/elsewhere.mp4: HTTP 302'],
    ['/api/uploads/films/music.mp3', 'has no picture'],
  ])
    expect((await render(plan({}, { source }))).error).toContain(error);
  expect([readdirSync(videos), leftBehind()]).toEqual([['bread.mp4'], []]);
});

test('a stop and a killed encoder each end in one report, and leave nothing', async () => {
  const { render, plan, videos, leftBehind, footage } = await openStudio();
  setMode('bypass');
  const long = plan({}, { out: null, speed: 0.25 });
  const begun = () => expect.poll(() => existsSync(videos) && leftBehind().length).toBe(1);
  const encoders = () =>
    execFileSync('ps', ['-eo', 'pid,args'], { encoding: 'utf8' })
      .split('\n')
      .filter((line) => line.includes('/usr/bin/ffmpeg') && line.includes(footage))
      .map((line) => parseInt(line));

  const stopped = render(long);
  await begun();
  await expect.poll(encoders).not.toEqual([]);
  noteRunStopped('run');
  expect(await stopped).toMatchObject({
    status: 'cancelled',
    error: 'the run that asked for this was stopped',
  });
  expect([encoders(), leftBehind(), readdirSync(videos)]).toEqual([[], [], []]);
  forgetStoppedRuns();

  const killed = render(long);
  await expect.poll(encoders).not.toEqual([]);
  process.kill(encoders()[0]!, 'SIGKILL');
  expect(await killed).toMatchObject({
    status: 'failed',
    error: expect.stringMatching(/^ffmpeg failed \(-1\)/),
  });
  expect([encoders(), leftBehind(), readdirSync(videos)]).toEqual([[], [], []]);
});

test('a look into files: each has its own answer, and all that are read are on the card', async () => {
  const { ask, answer, folder, footage, platform, leftBehind } = await openStudio();
  const closed = join(folder, 'closed.mp4');
  copyFileSync(footage, closed);
  addRule({ effect: 'deny', kind: 'read_file', pattern: closed });
  const turned = await film('turned.mp4');
  const missing = join(folder, 'missing.mp4');
  const asked = ask('video_probe', { paths: [closed, footage, missing, turned], transcribe: true });
  expect(await answer({ choice: 'allow' })).toMatchObject({
    subject: [footage, missing, turned].join('\n'),
    note_keys: ['perm_video_audio_leaves_note'],
  });
  const { result: answered, error } = await asked;
  expect(error).toBe('');
  const result = answered as unknown as VideoProbeResult;
  const [refused, read, absent, upright] = result.files;
  expect(refused).toEqual({ path: closed, error: expect.stringContaining('refused by this computer') });
  expect(absent).toEqual({ path: missing, error: 'file not found' });
  expect(upright).toMatchObject({ width: 720, height: 1280 });
  expect(read).toMatchObject({
    ...{
      path: footage,
      duration: 9,
      width: 1280,
      height: 720,
      has_audio: true,
      audio_sent_to_platform: true,
    },
    words: expect.arrayContaining([['Good', expect.any(Number), expect.any(Number)]]),
  });
  expect((read as { silences: unknown[] }).silences).toHaveLength(3);
  expect([result.cost_usd, leftBehind()]).toEqual([0.008, []]);

  setMode('bypass');
  const films = await platform.area('films');
  films.hear('malformed');
  expect((await ask('video_probe', { path: footage, transcribe: true })).error).toBe(
    'captions.words[0]: a word needs start <= end',
  );
  expect((await ask('video_probe', {})).error).toBe('paths is required');
});
