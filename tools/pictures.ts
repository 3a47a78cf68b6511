// Saves every scene in two languages, two themes and two sizes, with one page that shows them side by side.
import { mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { practiceAccounts, startPracticePlatform } from '../practice-platform/index.ts';
import { scenes, type Scene } from '../tests/scenes.ts';
import { makeProfile, startApp } from '../tests/support/app.ts';
import { signInProfile } from '../tests/support/practice-session.ts';

const languages = ['en', 'he'];
const themes = ['light', 'dark'];
const sizes = [
  { width: 900, height: 600 },
  { width: 1440, height: 900 },
];

export async function savePictures(folder: string) {
  rmSync(folder, { recursive: true, force: true });
  mkdirSync(folder, { recursive: true });
  const pictures = [];
  for (const scene of scenes) pictures.push({ scene, files: await play(scene, folder) });
  const page = join(folder, 'index.html');
  writeFileSync(page, sideBySide(pictures));
  return page;
}

async function play(scene: Scene, folder: string) {
  const platform = await startPracticePlatform();
  const profile = makeProfile();
  if (!scene.signedOut) signInProfile(profile, platform.sessionToken(practiceAccounts[0]!.email));
  const app = await startApp({ platform: platform.address, profile, headless: true });
  const { page } = app;
  const files: string[] = [];
  try {
    await scene.prepare(app);
    for (const size of sizes) {
      await page.setViewportSize(size);
      for (const language of languages) {
        await page.locator('#lang-select').selectOption(language, { force: true });
        await page.locator(`html[lang=${language}]`).waitFor();
        for (const theme of themes) {
          await page.locator(`[data-theme-choice=${theme}]`).dispatchEvent('click');
          const file = `${scene.name}-${size.width}-${language}-${theme}.png`;
          await page.screenshot({ path: join(folder, file), animations: 'disabled' });
          files.push(file);
        }
      }
    }
  } finally {
    await app.quit();
    await platform.stop();
    rmSync(profile, { recursive: true, force: true });
  }
  return files;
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
