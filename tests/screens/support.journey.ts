import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { startPracticePlatform } from '../../practice-platform/index.ts';
import { saveAs } from '../support/chooser.ts';
import { openApp, sharedApp } from '../support/journey.ts';
import { makePracticeComputer } from '../support/practice-computer.ts';
import { openScreen, press } from '../support/screens.ts';

test('a half-written question survives a restart, is sent, and gets its reply', async () => {
  const [platform, computer] = [await startPracticePlatform(), makePracticeComputer()];
  onTestFinished(() => platform.stop().then(computer.remove));
  const first = await openApp({ platform, computer });
  await first.mainView();
  await (await openScreen(first, 'help')).getByLabel('Subject').fill('The oven is cold');
  await first.quit();

  const app = await openApp({ platform, computer });
  await app.mainView();
  const box = await openScreen(app, 'help');
  await expect.poll(() => box.getByLabel('Subject').inputValue()).toBe('The oven is cold');
  await box.getByLabel('Message').fill('Since this morning.');
  platform.answer('POST /api/auth/support', { status: 503, times: 1 });
  await press(app, 'Send');
  await app.text('#embed-host form [role=alert]').toContain('saved here');
  await box.getByRole('button', { name: 'Send' }).dblclick();
  await app.text('#embed-host form .acc-status').toContain('Sent.');
  await app.text('#embed-host .panel-row').toMatch(/The oven is cold\s+Open/);
  await expect
    .poll(async () => {
      await app.page.locator('#btn-embed-reload').click();
      return box.locator('.panel-row').first().innerText();
    })
    .toMatch(/Answered.*Zevovozo\s+Thanks for writing/s);
  expect(platform.requests('POST /api/auth/support')).toHaveLength(2);
});

test('a suggestion goes with five images; a text and a large image are refused by a sentence', async () => {
  const app = await sharedApp();
  const { page, platform, computer } = app;
  const file = (name: string, bytes = 2000) => {
    const path = join(computer.home, name);
    writeFileSync(path, Buffer.alloc(bytes, name));
    return path;
  };
  const box = await openScreen(app, 'feature_request');
  async function add(...paths: string[]) {
    const [chooser] = await Promise.all([page.waitForEvent('filechooser'), press(app, 'Add images')]);
    await chooser.setFiles(paths);
  }
  await add(file('notes.txt'));
  await app.text('#embed-host [role=alert]').toBe('Only image files can be attached here.');
  await add(file('wall.png', 5 * 1024 * 1024 + 1));
  await app.text('#embed-host [role=alert]').toBe('“wall.png” is larger than 5 MB. Choose a smaller image.');
  await add(...[1, 2, 3, 4, 5, 6].map((number) => file(`${number}.png`)));
  await expect.poll(() => box.locator('.support-pictures li').count()).toBe(5);
  await add(file('7.png'));
  await app.text('#embed-host [role=alert]').toBe('You can attach up to 5 images.');

  await box.getByLabel('Details').fill('A chart for the wall\nwith all shifts');
  await press(app, 'Send suggestion');
  await app.text('#embed-host .panel-row').toMatch(/^A chart for the wall/);
  expect(platform.requests('POST /api/auth/support')[0]?.body).toMatchObject({
    subject: 'A chart for the wall',
    category: 'feedback',
    attachments: [1, 2, 3, 4, 5].map((number) => ({ name: `${number}.png`, size: 2000 })),
  });
  await press(app, '3.png');
  await saveAs(app, join(computer.home, 'back.png'));
  await expect.poll(() => computer.opened()).toEqual([]);
});
