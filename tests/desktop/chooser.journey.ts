import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import {
  cancelChooser,
  chooseFiles,
  chooseFolder,
  chooserOf,
  openChooser,
  saveAs,
} from '../support/chooser.ts';
import { openApp } from '../support/journey.ts';
import { hasPracticeDesktop, startPracticeDesktop } from '../support/owners-desktop.ts';

test('a folder is found, made and chosen by keys alone, in a page that can do nothing else', async () => {
  const app = await openApp();
  const { home } = app.computer;
  for (const name of ['.secret', 'Archive', 'Work', 'Work/2025']) mkdirSync(join(home, name));
  await app.mainView();
  const added = app.qv2.permissionsAddFolder();
  const page = await chooserOf(app);
  const members = () => ['qv2', 'qvChooser'].filter((name) => name in globalThis);
  await expect
    .poll(async () => [await page.evaluate(members), await app.page.evaluate(members)])
    .toEqual([['qvChooser'], ['qv2']]);
  const names = () => expect.poll(() => page.getByRole('option').allTextContents());

  await names().toEqual(['Archive', 'Work']);
  await page.keyboard.type('w\n');
  await names().toEqual(['2025']);
  await page.keyboard.press('Shift+Tab');
  await page.keyboard.type('\n2025\n');
  await page.getByText('That name is already taken. Choose another.').waitFor();
  await page.keyboard.press('Backspace');
  await page.keyboard.type('6\n');
  await names().toEqual([]);
  await page.keyboard.press('Enter').catch(() => {}); // the window may close before the key is released
  expect(JSON.stringify(await added)).toContain(join(home, 'Work', '2026'));
});

test(
  'files are chosen, a file is replaced only after the question, and cancelling chooses nothing',
  { timeout: 120_000 },
  async () => {
    const app = await openApp();
    const folder = join(app.computer.home, 'Letters');
    const [first = '', second = '', third = ''] = ['<b>.txt', 'b.txt', 'שלום.txt'].map((name) =>
      join(folder, name),
    );
    mkdirSync(folder);
    for (const file of [first, second, third]) writeFileSync(file, '');

    const files = openChooser(app, { kind: 'files' });
    await chooseFiles(app, [first, third]);
    expect(await files).toEqual([first, third]);

    const saved = openChooser(app, { kind: 'save', suggestedPath: first });
    const page = await chooserOf(app);
    await page.locator('#confirm').click();
    await page.locator('#replace').press('Escape'); // closes only the question
    expect(await saveAs(app, second, { replace: true })).toBe('<b>.txt');
    expect(await saved).toEqual([second]);

    const chosen = openChooser(app, { kind: 'folder' });
    await chooseFolder(app, folder);
    expect(await chosen).toEqual([folder]);

    const cancelled = openChooser(app, { kind: 'folder' });
    await cancelChooser(app);
    expect(await cancelled).toEqual([]);
  },
);

test.skipIf(!hasPracticeDesktop)(
  'over the maximized main window, the chooser keeps its size and has the keyboard focus',
  async () => {
    const desktop = await startPracticeDesktop();
    const app = await openApp({ env: desktop.env });
    await app.mainView();
    await expect.poll(desktop.windows).toMatchObject([{ maximised: true }]);
    const chosen = openChooser(app, { kind: 'folder' });
    const page = await chooserOf(app);
    await expect.poll(desktop.windows).toMatchObject([{}, { maximised: false, focused: true }]);
    await page.waitForFunction(() => document.hasFocus());
    await desktop.press(0xff0d); // Enter
    expect(await chosen).toEqual([app.computer.home]);
    await expect.poll(desktop.windows).toMatchObject([{ focused: true }]);
  },
);

test.skipIf(!hasPracticeDesktop)(
  'a page is given files by the same chooser: what it accepts, a whole folder, or none',
  async () => {
    const desktop = await startPracticeDesktop();
    const app = await openApp({ env: desktop.env });
    const { home } = app.computer;
    mkdirSync(join(home, 'Work', 'Old'), { recursive: true });
    const files = ['letter.txt', 'photo.PNG', 'Work/א.txt', 'Work/Old/b.txt'];
    for (const name of files) writeFileSync(join(home, name), name);
    await app.mainView();
    const ask = (wishes: { accept?: string; multiple?: boolean; webkitdirectory?: boolean }) =>
      app.page.evaluate((given) => {
        const input = Object.assign(document.createElement('input'), { type: 'file' }, given);
        input.click();
        return new Promise<string[]>((resolve) => {
          input.oncancel = () => resolve(['cancelled']);
          input.onchange = () => {
            const told = [...input.files!].map(
              async (file) => `${file.webkitRelativePath}: ${await file.text()}`,
            );
            resolve(Promise.all(told));
          };
        });
      }, wishes);

    const picture = ask({ accept: '.pdf, image/*' });
    const page = await chooserOf(app);
    await expect.poll(() => page.getByRole('option').allInnerTexts()).toEqual(['Work', 'photo.PNG']);
    await page.getByText('Work', { exact: true }).dblclick();
    await page.getByText('Old', { exact: true }).dblclick();
    await page.getByText('Nothing matches').waitFor();
    await page.getByRole('button', { name: 'Home' }).click();
    await page.getByText('photo.PNG').click();
    const closed = page.waitForEvent('close');
    await page.keyboard.press('Enter').catch(() => {}); // the window may close before the key is released
    await closed;
    expect(await picture).toEqual([': photo.PNG']);

    const folder = ask({ webkitdirectory: true });
    await chooseFolder(app, join(home, 'Work'));
    expect((await folder).sort()).toEqual(['Work/Old/b.txt: Work/Old/b.txt', 'Work/א.txt: Work/א.txt']);

    const none = ask({ multiple: true });
    await cancelChooser(app);
    expect(await none).toEqual(['cancelled']);
  },
);
