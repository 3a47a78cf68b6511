// Whether the window stays fast while a calling campaign uploads a large workbook.
import { randomBytes } from 'node:crypto';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Figure } from '../support/figure.ts';
import { frameMs } from '../support/frames.ts';
import { startPracticeApp } from '../support/practice-app.ts';
import { openScreen } from '../support/screens.ts';

const ROUNDS = 5;
const SEVEN_MB = 7 * 1024 * 1024;

export async function measure(): Promise<Figure[]> {
  const app = await startPracticeApp();
  const { page, computer } = app;
  // random bytes, since the app doesn't read the file, only the platform does
  const workbook = join(computer.home, 'list.xlsx');
  writeFileSync(workbook, randomBytes(SEVEN_MB));
  try {
    await app.mainView();
    await page.setViewportSize({ width: 1440, height: 900 });
    const box = await openScreen(app, 'phone');
    await box.getByRole('button', { name: 'Campaigns', exact: true }).click();
    const dialog = page.getByRole('dialog', { name: 'Voice campaigns' });
    const longest: number[] = [];
    for (let round = 0; round < ROUNDS; round++) {
      await dialog.getByRole('button', { name: 'Add a list' }).click();
      const choosing = page.waitForEvent('filechooser');
      await dialog.getByRole('button', { name: 'Choose a file' }).click();
      const chooser = await choosing;
      const frames = page.evaluate(longestFrame);
      await chooser.setFiles(workbook);
      longest.push((await frames) / frameMs);
      await dialog.locator('.vc-inset').getByRole('button', { name: 'Close' }).click();
    }
    return [
      {
        name: 'a 7 MB workbook, from choosing until "Preview" is enabled: the longest frame',
        unit: 'frames',
        value: Math.max(...longest),
        mark: { atMost: 6 },
      },
    ];
  } finally {
    await app.stop();
  }
}

function longestFrame() {
  return new Promise<number>((resolve) => {
    let [longest, before] = [0, performance.now()];
    requestAnimationFrame(function next(now) {
      longest = Math.max(longest, now - before);
      before = now;
      const preview = [...document.querySelectorAll('dialog[open] button')].find(
        ({ textContent }) => textContent === 'Preview',
      );
      if (preview?.matches(':enabled')) resolve(longest);
      else requestAnimationFrame(next);
    });
  });
}
