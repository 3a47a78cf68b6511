import { execFileSync } from 'node:child_process';
import { mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import type { PublishedQv2 } from '../../app/src/shared/channels.ts';
import { saveAs } from '../support/chooser.ts';
import { openApp, sharedApp } from '../support/journey.ts';

declare const qv2: PublishedQv2;

test('private pictures show or say why not, a long clip plays, and another site learns nothing', async () => {
  const app = await sharedApp();
  const statusOf = async (name: string) => (await app.qv2.mediaFetch(`/api/agent-media/${name}.png`)).status;
  expect(await Promise.all(['403', '404', '410', 'empty', '13mib'].map(statusOf))).toEqual([
    'forbidden',
    'not_found',
    'expired',
    'empty',
    'too_large',
  ]);

  const shown = await app.page.evaluate(async () => {
    const picture = new Image();
    const { mediaFetch } = qv2.inBusiness('default');
    picture.src = (await mediaFetch('/api/uploads/elsewhere.png')).data_url;
    await picture.decode();
    const clip = new Audio((await mediaFetch('/api/agents/files/13mib.wav')).data_url);
    clip.muted = true;
    await clip.play();
    return { width: picture.naturalWidth, minutes: Math.round(clip.duration / 60) };
  });
  expect(shown).toEqual({ width: 1, minutes: 28 });

  // the platform redirects this request to another site, which mustn't learn which business is open
  await app.mainView();
  expect(await app.qv2.create.picture('/api/uploads/elsewhere.png')).toMatch(/^data:image\/png/);
  expect(app.platform.requests('GET /api/uploads/elsewhere.png').at(-1)?.businessId).toBe('business-bakery');
  const stranger = { second: true, cookie: false, businessId: undefined };
  expect(app.platform.requests('GET /practice/files/arrived.png')).toMatchObject([stranger, stranger]);
});

test('a saved file takes the place of an older one whole or not at all', async () => {
  const app = await openApp();
  await app.mainView();
  const folder = join(app.computer.home, 'Papers');
  const path = join(folder, 'report.pdf');
  mkdirSync(folder);
  writeFileSync(path, 'older');
  const onDisk = () => readdirSync(folder).map((name) => readFileSync(join(folder, name), 'utf8'));
  const over = async (saving: Promise<unknown>) =>
    (await Promise.all([saving.catch(String), saveAs(app, path, { replace: true })]))[0];
  const download = (name: string) => over(app.qv2.downloadArtifact({ url: `/api/uploads/${name}` }));
  const saveMade = (name: string) => over(app.qv2.create.saveFile(`/api/uploads/${name}`, name));

  expect(await download('cut.pdf')).toMatchObject({ ok: false, status: 'offline' });
  expect(await saveMade('cut.pdf')).toContain('terminated');
  expect(onDisk()).toEqual(['older']);

  if (process.platform === 'linux') {
    // limits the size of files, so that the write fails in the middle, as on a full disk
    execFileSync('prlimit', [`--pid=${app.process.pid}`, '--fsize=1000000']);
    expect(await download('2mib.pdf')).toContain('EFBIG');
    expect(onDisk()).toEqual(['older']);
  }

  expect(await download('new.pdf')).toMatchObject({ ok: true, status: 'saved', saved_path: path });
  expect(onDisk()).toEqual(['This is new.pdf.\n']);
  expect(await saveMade('newer.pdf')).toBe(path);
  expect(onDisk()).toEqual(['This is newer.pdf.\n']);
});

test('what agents made is saved without overwriting; a document opens, a program is only shown', async () => {
  const app = await sharedApp();
  const downloads = join(app.computer.home, 'Downloads');
  const url = '/api/agents/files/Price%20list.pdf';
  for (let time = 0; time < 3; time++) await app.qv2.downloadArtifact({ url, save_as: false });
  expect(readdirSync(downloads).sort()).toEqual([
    'Price list (1).pdf',
    'Price list (2).pdf',
    'Price list.pdf',
  ]);

  const document = join(downloads, 'Price list.pdf');
  expect(await app.qv2.openArtifact(document)).toEqual({ ok: true });
  expect(await app.qv2.showArtifact(document)).toEqual({ ok: true });
  for (const name of ['setup.exe', 'run.sh', 'start.desktop']) {
    await app.qv2.downloadArtifact({ url: `/api/uploads/${name}`, save_as: false });
    expect(await app.qv2.openArtifact(join(downloads, name))).toEqual({ ok: true, shown: true });
  }
  expect(app.computer.opened()).toEqual([document, downloads, downloads, downloads, downloads]);
});
