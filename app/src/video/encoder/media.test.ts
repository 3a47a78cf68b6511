import { execFileSync } from 'node:child_process';
import { copyFileSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, test } from 'vitest';
import { film } from '../../../../practice-platform/films/film-files.ts';
import { blackSpans, probe, silences, summaryOf } from './media.ts';

const folder = mkdtempSync(join(tmpdir(), 'media-'));
afterAll(() => rmSync(folder, { recursive: true }));
const made = (name: string, ...args: string[]) => {
  execFileSync('ffmpeg', ['-v', 'error', '-y', ...args, join(folder, name)]);
  return join(folder, name);
};

test('the size includes a quarter turn, and a cover image does not count as video', async () => {
  expect(await probe('/usr/bin/ffprobe', await film('turned.mp4'))).toMatchObject({
    ...{ width: 720, height: 1280, fps: 30, has_video: true, has_audio: true, audio_codec: 'aac' },
  });
  const cover = { codec_type: 'video', width: 500, disposition: { attached_pic: 1 } };
  expect(summaryOf({ format: { duration: '3.5' }, streams: [cover, { codec_type: 'audio' }] })).toMatchObject(
    {
      ...{ duration: 3.5, has_video: false, has_audio: true, width: 0, fps: 0 },
    },
  );
});

test('a file from outside cannot make the encoder read another file', async () => {
  const secret = made('secret.mp4', '-f', 'lavfi', '-i', 'color=d=1');
  writeFileSync(join(folder, 'list.mp4'), `#EXTM3U\n#EXTINF:1,\n${secret}\n#EXT-X-ENDLIST\n`);
  writeFileSync(join(folder, 'list.ffconcat'), `ffconcat version 1.0\nfile '${secret}'\n`);
  copyFileSync(made('1.png', '-i', secret, '-frames:v', '1'), join(folder, '%d.png'));
  execFileSync('mkfifo', [join(folder, 'pipe.mp4')]);
  for (const name of ['list.mp4', 'list.ffconcat', '%d.png', 'pipe.mp4'])
    await expect(probe('/usr/bin/ffprobe', join(folder, name)), name).rejects.toThrow(`cannot read ${name}`);
});

test('every silence is found, even a thousand, and one that lasts to the end', async () => {
  const beeps = "aevalsrc='if(lt(mod(t,0.4),0.2),0.5*sin(2000*t),0)':s=8000:d=400.1";
  const file = made('beeps.wav', '-f', 'lavfi', '-i', beeps);
  expect(await silences('/usr/bin/ffmpeg', file, { min_silence: 0.15 })).toHaveLength(1000);
  const quiet = made('quiet.wav', '-f', 'lavfi', '-i', 'anullsrc=d=1');
  // some encoders don't report where the silence ends
  const [whole] = await silences('/usr/bin/ffmpeg', quiet);
  expect([whole?.from, whole && whole.to >= 1]).toEqual([0, true]);
});

test('black stretches are found', async () => {
  const file = made(
    'black.mp4',
    '-f',
    'lavfi',
    '-i',
    "color=white:d=3,drawbox=t=fill:c=black:enable='between(t,1,1.99)'",
  );
  const [span, ...more] = await blackSpans('/usr/bin/ffmpeg', file);
  expect([Math.round(span!.from), Math.round(span!.to), more.length]).toEqual([1, 2, 0]);
});
