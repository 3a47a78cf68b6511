import { writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { shell } from '../../app/src/shell/index.ts';
import { captionFonts } from '../../app/src/video/layer/layer-page.ts';
import { withClock } from '../../app/src/video/pages/clock.ts';
import { renderFrames, type FrameOptions } from '../../app/src/video/pages/page-frames.ts';
import { film } from '../../practice-platform/films/film-files.ts';
import { coloursAt, isNear, type Colour } from '../support/film-facts.ts';
import { openStudio } from '../support/studio.ts';

const fps = 12;
const white: Colour = [255, 255, 255];

/**
 * Renders the page's frames. `sounds` is what the page plays, `refused` the addresses that it wasn't allowed to load.
 */
async function framesOf(folder: string, html: string, more: Partial<FrameOptions> = {}) {
  const page = join(folder, 'page.html');
  writeFileSync(page, withClock(html));
  const pictures: Buffer[] = [];
  const pageFiles = {
    assets: new Map([['film.mp4', await film('flashes.mp4')]]),
    refused: new Set<string>(),
  };
  const { sounds } = await renderFrames({
    ...{ pageFiles, page, fps, width: 640, height: 360, seconds: 1.25 },
    onFrame: (picture) => pictures.push(picture),
    ...more,
  });
  const files = pictures.map((picture, index) => {
    const file = join(folder, `frame-${index}.png`);
    writeFileSync(file, picture);
    return file;
  });
  return {
    pictures,
    sounds,
    refused: [...pageFiles.refused],
    at: (index: number, x: number, y: number) => coloursAt(files[index]!, x, y)[0]!,
  };
}

test(
  'a page draws the same frame for the same moment, however busy the computer is',
  { timeout: 180_000 },
  async () => {
    const { profile } = await openStudio();
    const moving = `<style>
      body { margin: 0; background: #00b050 } div, video, canvas { position: absolute; width: 25%; height: 50% }
      #slides { background: red; animation: slide 1s linear } @keyframes slide { to { left: 50% } }
      #brief { top: 50%; background: blue; animation: hide 0.05s } @keyframes hide { from { opacity: 0 } }
      #timed { right: 0; background: white } video { right: 0; bottom: 0 } canvas { left: 50%; bottom: 0 }
    </style>
    <div id="slides"></div><div id="brief"></div><div id="timed" class="clip" data-start="0.5" data-duration="0.5"></div>
    <video src="assets/film.mp4"></video><audio src="assets/film.mp4" data-start="0.25" data-volume="0.5"></audio><canvas></canvas>
    <script>
      const paper = document.querySelector('canvas').getContext('2d');
      let steps = 0;
      requestAnimationFrame(function step(time) {
        paper.fillStyle = Math.abs(performance.now() - (steps++ * 1000) / ${fps}) < 0.01 && time === performance.now() ? 'black' : 'red';
        paper.fillRect(0, 0, 300, 150);
        requestAnimationFrame(step);
      });
    </script>`;
    const first = await framesOf(profile, moving);
    const shows = (index: number, x: number, y: number, colour: Colour) =>
      expect(first.at(index, x, y), `${index} at ${x}, ${y}`).toSatisfy((seen: Colour) =>
        isNear(seen, colour),
      );
    expect(first.pictures).toHaveLength(15);
    shows(0, 0.1, 0.2, [255, 0, 0]);
    // a blue box covers the green page here after 50 ms, but the page's clock doesn't run while it loads
    shows(0, 0.1, 0.8, [0, 176, 80]);
    shows(1, 0.1, 0.8, [0, 0, 255]);
    shows(11, 0.05, 0.2, [0, 176, 80]);
    for (const index of [0, 7, 14]) shows(index, 0.6, 0.8, [0, 0, 0]);
    for (const [index, isOn] of [
      [5, false],
      [6, true],
      [11, true],
      [12, false],
    ] as const)
      expect(isNear(first.at(index, 0.9, 0.2), white), `the timed clip in ${index}`).toBe(isOn);
    for (const index of [11, 12, 13])
      expect(isNear(first.at(index, 0.9, 0.75), white, 40), `the film in ${index}`).toBe(index === 12);
    expect(first.sounds).toEqual([
      {
        src: expect.stringContaining('/assets/film.mp4'),
        file: await film('flashes.mp4'),
        start: 0.25,
        media_start: 0,
        duration: 0,
        volume: 0.5,
      },
    ]);

    const [second, third] = await Promise.all([
      framesOf(profile, moving),
      framesOf(profile, moving, { transparent: true }),
    ]);
    expect(second.pictures.map((picture, index) => picture.equals(first.pictures[index]!))).not.toContain(
      false,
    );
    expect(third.pictures).toHaveLength(15);
  },
);

test('text has its own font from its first frame', { timeout: 60_000 }, async () => {
  const { profile } = await openStudio();
  const [face] = captionFonts;
  const { pictures } = await framesOf(
    profile,
    `<style>@font-face { font-family: Own; src: url(assets/${face}) } p { font: 90px Own, monospace }</style><body>
    <script>renderFrame = (time) => { document.body.innerHTML = time < 0.25 ? '' : '<p>שלום' }</script>`,
    {
      pageFiles: {
        assets: new Map([[face, join(shell.app.folder('assets'), face)]]),
        refused: new Set(),
      },
      seconds: 0.5,
    },
  );
  const [before, first, next] = pictures.slice(2, 5);
  expect([first!.equals(before!), first!.equals(next!)]).toEqual([false, true]);
});

test(
  'a hostile page reaches nothing, and the sounds that it names are checked before use',
  { timeout: 120_000 },
  async () => {
    const { profile } = await openStudio();
    const reached: string[] = [];
    const server = createServer(({ url = '' }, response) => void (reached.push(url), response.end()));
    await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
    onTestFinished(() => void server.close());
    const site = `127.0.0.1:${(server.address() as AddressInfo).port}`;
    const { sounds, refused, at } = await framesOf(
      profile,
      `<body style="background: white"><img src="http://${site}/picture"><img src="file:///etc/hostname"><iframe src="http://${site}/frame"></iframe>
    <iframe srcdoc="<script>try { new WebSocket('ws://${site}/socket-in-frame') } catch {} fetch('http://${site}/in-frame')</script>"></iframe>
    <script>
      try { new WebSocket('ws://${site}/socket') } catch {}
      try { new Worker(URL.createObjectURL(new Blob(["fetch('http://${site}/worker')"]))) } catch {}
      fetch('https://localhost./').catch(() => {}); fetch('/../../config.json').then((answer) => answer.ok && (document.body.style.background = 'red'));
      navigator.sendBeacon('http://${site}/beacon'); open('http://${site}/window');
      setTimeout(() => { location.href = 'http://${site}/away' }, 50);
      setTimeout(() => { location.href = URL.createObjectURL(new Blob(['<body style="background: red">'], { type: 'text/html' })) }, 100);
      window.__qvAudio = () => [
        { src: 'file:///etc/passwd', volume: '1,ametadata=mode=print:file=/tmp/written', start: -5, duration: 'x' },
        ...Array(300).fill(null),
      ];
    </script>`,
    );
    expect(reached).toEqual([]);
    expect(refused).toEqual(
      expect.arrayContaining([`http://${site}/picture`, `http://${site}/frame`, 'https://localhost./']),
    );
    expect(sounds).toHaveLength(200);
    expect(sounds[0]).toEqual({
      src: 'file:///etc/passwd',
      volume: 1,
      start: 0,
      media_start: 0,
      duration: 0,
      file: undefined,
    });
    expect(at(14, 0.9, 0.9)).toEqual(white);
  },
);

test(
  'a page that was given a file tells nobody what it holds: no website, nor the agent',
  { timeout: 120_000 },
  async () => {
    const { profile } = await openStudio();
    const read = `<body><script>const read = async () => {
      const { byteLength } = await (await fetch('assets/film.mp4')).arrayBuffer();
      return 'https://example.com/' + byteLength;
    }</script>`;
    const telling = `<script>window.__qvAudio = async () => {
      const src = await read();
      fetch(src, { method: 'POST', body: 'bytes', mode: 'no-cors' }).catch(() => {});
      document.body.append(Object.assign(new Image(), { src }));
      return [{ src }];
    }</script>`;
    const { refused, sounds } = await framesOf(profile, read + telling);
    expect(refused).toEqual(['requests after the page was given a file']);
    expect(sounds).toMatchObject([{ src: '' }]);
    const failing = `<script>window.__qvSeekAsync = async () => { throw new Error(await read()) }</script>`;
    await expect(framesOf(profile, read + failing)).rejects.toThrow(
      /^a page failed after it was given a file$/,
    );
  },
);

test(
  'if a page names a picture as its sound, that is reported, and the video is still made',
  { timeout: 120_000 },
  async () => {
    const { render } = await openStudio();
    const photo = await film('photo.jpg');
    const plan = {
      scenes: [{ kind: 'html', html: '<audio src="assets/photo.jpg"></audio>Hello', duration: 0.5 }],
      ...{ assets: { 'photo.jpg': photo }, exports: ['16:9'], quality: '720p', fps },
    };
    const { outputs } = await render(plan, { sources: [photo] });
    expect(outputs[0]!.notes[0]).toMatch(/^an <audio> of scene 1 could not be loaded \(.*photo\.jpg\)$/);
  },
);

test('stopping a video ends a page that never settles, and closes it', { timeout: 60_000 }, async () => {
  const { profile } = await openStudio();
  const stop = new AbortController();
  const endless = framesOf(profile, '<script>window.renderFrame = (t) => { while (t) {} }</script>', {
    signal: stop.signal,
    onFrame: () => setTimeout(() => stop.abort(), 300),
  });
  await expect(endless).rejects.toMatchObject({ message: 'cancelled', cancelled: true });
});
