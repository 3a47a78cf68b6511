import { mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { startPlatform } from '../platform/test-platform.ts';
import { makeShellInMemory } from '../shell/in-memory.ts';
import { useShell } from '../shell/index.ts';
import { saveMadeFiles } from './making-screens.ts';

async function savingTo(place: (home: string) => string | null) {
  const asked: string[] = [];
  const platform = await startPlatform(({ url = '', headers }, response) => {
    asked.push(url);
    response.writeHead(url.includes('gone') ? 404 : 200).end(`${url} ${headers.cookie}`);
  });
  const shell = makeShellInMemory();
  useShell(shell);
  const home = shell.app.folder('downloads');
  const { dialogs } = shell.desktop;
  const chosen = place(home);
  if (chosen) dialogs.picks.push(chosen);
  return { platform, home, asked, suggested: dialogs.suggested };
}

test('several files go into one folder, over no other, and those that failed are counted', async () => {
  const { platform, home } = await savingTo((downloads) => downloads);
  writeFileSync(join(home, '01.png'), 'mine');
  const file = (path: string, name: string) => ({ address: `${platform}/${path}`, name });
  const files = [file('a', '01.png'), file('gone', '02.png'), file('b', '../../up.png')];
  expect(await saveMadeFiles(files)).toEqual({ saved: 2, failed: 1 });
  expect(readdirSync(home).sort()).toEqual(['01 (1).png', '01.png', 'up.png']);
  expect(readFileSync(join(home, '01.png'), 'utf8')).toBe('mine');
  expect(readFileSync(join(home, 'up.png'), 'utf8')).toContain('s3cret');
});

test('a single file is saved where the owner says; a cancelled one is never fetched', async () => {
  const { platform, home, suggested } = await savingTo((downloads) => join(downloads, 'loaf.mp4'));
  const file = { address: `${platform}/clip`, name: 'a:b.mp4' };
  expect(await saveMadeFiles([file])).toEqual({ saved: 1, failed: 0 });
  expect([readdirSync(home), suggested]).toEqual([['loaf.mp4'], [join(home, 'a_b.mp4')]]);

  const cancelled = await savingTo(() => null);
  expect(await saveMadeFiles([{ ...file, address: `${cancelled.platform}/clip` }])).toBeNull();
  expect(cancelled.asked).toEqual([]);
});

test('a file that the disk refuses is a failure, and only web addresses are fetched', async () => {
  const { platform } = await savingTo((downloads) => {
    mkdirSync(join(downloads, 'taken', 'full'), { recursive: true });
    return join(downloads, 'taken');
  });
  expect(await saveMadeFiles([{ address: `${platform}/a`, name: 'a' }])).toEqual({ saved: 0, failed: 1 });
  await expect(saveMadeFiles([{ address: 'file:///etc/passwd', name: 'a' }])).rejects.toThrow('web address');
});
