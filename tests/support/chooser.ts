// Uses the app's own file chooser, as the owner does. Before that, start the call that opens the chooser.
import { basename, dirname } from 'node:path';
import type { Page } from 'playwright-core';
import type { Choice } from '../../app/src/shared/chooser.ts';
import type { AppUnderTest } from './app.ts';

type App = Pick<AppUnderTest, 'pageOf'>;

/** Opens the chooser directly, without a feature that needs a file. Resolves with what the owner chose. */
export function openChooser({ process }: Pick<AppUnderTest, 'process'>, choice: Choice): Promise<string[]> {
  process.send({ choice });
  return new Promise((resolve) => {
    process.on('message', ({ method, params }: { method?: string; params: string[] }) => {
      if (method === 'chosen') resolve(params);
    });
  });
}

/** The chooser's page, once it shows its first folder. */
export async function chooserOf(app: App): Promise<Page> {
  const page = await app.pageOf('chooser');
  await page.locator('#entries[data-folder]').waitFor({ timeout: 30_000 }); // a new window is slow
  return page;
}

export async function chooseFolder(app: App, path: string) {
  await closeBy(await goTo(app, path), '#confirm');
}

/** Chooses these files, which have to lie in one folder. */
export async function chooseFiles(app: App, paths: string[]) {
  const page = await goTo(app, dirname(paths[0] ?? ''));
  await page.locator('#show-hidden').check();
  for (const path of paths) {
    await page
      .getByRole('option', { name: basename(path), exact: true })
      .click({ modifiers: ['ControlOrMeta'] });
  }
  await closeBy(page, '#confirm');
}

/** Saves under this path. With `replace` the chooser has to ask about an existing file. Returns the suggested name. */
export async function saveAs(app: App, path: string, { replace = false } = {}): Promise<string> {
  const page = await goTo(app, dirname(path));
  const suggested = await page.locator('#name').inputValue();
  await page.locator('#name').fill(basename(path));
  if (replace) await page.locator('#confirm').click();
  await closeBy(page, replace ? '#replace' : '#confirm');
  return suggested;
}

export async function cancelChooser(app: App) {
  await closeBy(await chooserOf(app), '#cancel');
}

async function goTo(app: App, folder: string): Promise<Page> {
  const page = await chooserOf(app);
  if ((await page.locator('#path').inputValue()) === folder) return page;
  await page.locator('#path').fill(folder);
  await page.locator('#path').press('Enter');
  await page.waitForFunction(
    (wanted) => document.getElementById('entries')?.dataset.folder === wanted,
    folder,
  );
  return page;
}

/** Clicks by script, since the window may close before a click of Playwright returns. */
async function closeBy(page: Page, button: string) {
  await page.locator(`${button}:enabled`).waitFor();
  const closed = page.waitForEvent('close');
  await page.locator(button).evaluate((element: HTMLElement) => void setTimeout(() => element.click()));
  await closed;
}
