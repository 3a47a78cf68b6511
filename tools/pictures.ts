// Saves a picture of every scene in each language, theme and size, and a page that shows them side by side.
import { mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import type { Page } from 'playwright-core';
import { startOver, startPracticeApp, type PracticeApp } from '../tests/support/practice-app.ts';
import type { Scene } from '../tests/support/scene.ts';
import { testFiles } from './test-files.ts';

const themes = ['light', 'dark'];
const sizes = [
  { width: 900, height: 600 },
  { width: 1440, height: 900 },
];

/** `names` are parts of scene names; without any, all scenes are saved. */
export async function savePictures(folder: string, names: string[], languages: string[]) {
  rmSync(folder, { recursive: true, force: true });
  mkdirSync(folder, { recursive: true });
  const pictures = [];
  const scenes = await allScenes();
  const wanted = scenes.filter(({ name }) => !names.length || names.some((part) => name.includes(part)));
  /** The last scene's app, which the next one uses unless it needs `signedOut` or `env`: starting an app is slow. */
  let resting: PracticeApp | undefined;
  for (const scene of wanted) {
    const { signedOut, env } = scene;
    const isUsual = !signedOut && !env;
    if (!isUsual) await resting?.stop();
    const app = isUsual && resting ? await startOver(resting) : await startPracticeApp({ signedOut, env });
    resting = undefined;
    try {
      pictures.push({ scene, files: await play(scene, app, folder, languages) });
      if (isUsual && (await app.rest())) resting = app;
    } finally {
      if (!resting) await app.stop();
    }
  }
  await resting?.stop();
  const page = join(folder, 'index.html');
  writeFileSync(page, sideBySide(pictures));
  return page;
}

async function allScenes() {
  const scenes: Scene[] = [];
  for (const { address } of testFiles('.scenes.ts')) {
    scenes.push(...((await import(address)) as { scenes: Scene[] }).scenes);
  }
  return scenes;
}

async function play(scene: Scene, app: PracticeApp, folder: string, languages: string[]) {
  const { page } = app;
  const files: string[] = [];
  await page.mouse.move(0, 0);
  if (!scene.signedOut) await app.mainView();
  await scene.prepare(app);
  let shown = (await scene.window?.(app)) ?? page;
  for (const size of shown === page ? sizes : [undefined]) {
    if (size) await page.setViewportSize(size);
    for (const language of languages) {
      const chooser = page.locator('#lang-select');
      // choosing the same language again would rebuild the screen that the scene has prepared
      if ((await chooser.inputValue()) !== language) await chooser.selectOption(language, { force: true });
      shown = await inLanguage(shown, language);
      await scene.atEachSize?.(app);
      for (const theme of themes) {
        await page.evaluate(`desktopTheme.set('${theme}')`);
        await scene.switchTheme?.(shown, theme);
        await shown.locator(`html[data-theme=${theme}]`).waitFor();
        const file = `${[scene.name, size?.width, language, theme].filter(Boolean).join('-')}.png`;
        await shown.screenshot({ path: join(folder, file), animations: 'disabled' });
        files.push(file);
      }
    }
  }
  return files;
}

/** Finds the view again after a change of language, which may have opened it as another page. */
async function inLanguage(shown: Page, language: string) {
  const place = shown.url().split('?')[0]!;
  for (let attempt = 0; attempt < 200; attempt++) {
    for (const one of shown.context().pages()) {
      if (!one.url().startsWith(place)) continue;
      const speaks = await one
        .locator(`html[lang=${language}]`)
        .count()
        .catch(() => 0); // the page may be closing just now
      if (speaks) return one;
    }
    await pause(50);
  }
  throw new Error(`No page at ${place} in ${language}`);
}

const sideBySide = (pictures: { scene: Scene; files: string[] }[]) => `<!doctype html>
<meta charset="utf-8" />
<title>Pictures</title>
<style>
  body { margin: 24px; font: 14px/1.5 system-ui; background: gray }
  section { display: grid; grid-template-columns: repeat(4, 1fr); gap: 12px }
  img { width: 100% }
</style>
${pictures
  .map(
    ({ scene, files }) =>
      `<h2>${scene.name}</h2>\n<section>${files
        .map((file) => `<a href="${file}" title="${file}"><img src="${file}" /></a>`)
        .join('\n')}</section>`,
  )
  .join('\n')}
`;
