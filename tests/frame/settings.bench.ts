// How soon the settings appear, and how many requests one opening makes.
import { median, type Figure } from '../support/figure.ts';
import { framesAfterClick } from '../support/frames.ts';
import { startPracticeApp, type PracticeApp } from '../support/practice-app.ts';
import { openSection } from '../support/settings.ts';

/** Requests that the app makes regularly, whatever is open. */
const ofBackground = /outbox|devices|attention|approvals|operations/;

export async function measure(): Promise<Figure[]> {
  const app = await startPracticeApp();
  const { page, platform } = app;
  try {
    await page.locator('#messages .start').waitFor();
    await page.locator('#plan-card').waitFor();
    const first = await framesUntilPainted(app);
    await openSection(app, 'agents');
    await page.keyboard.press('Escape');

    const before = platform.requests().length;
    await openSection(app, 'agents');
    const asked = platform
      .requests()
      .slice(before)
      .map(({ path }) => path)
      .filter((path) => !ofBackground.test(path));
    await page.keyboard.press('Escape');

    platform.answer('GET /api/{rest*}', { never: true });
    const later = [];
    for (let round = 0; round < 9; round++) later.push(await framesUntilPainted(app));
    const painted = { unit: 'frames', mark: { atMost: 2 } };
    return [
      { name: 'gear until the settings are painted, the first time', value: first, ...painted },
      { name: 'the same later, while the platform is silent', value: median(later), ...painted },
      {
        name: 'requests for one opening of the settings',
        unit: 'requests',
        value: asked.length,
        mark: { atMost: 10 },
      },
      {
        name: 'of these asked twice',
        unit: 'requests',
        value: asked.length - new Set(asked).size,
        mark: { atMost: 0 },
      },
    ];
  } finally {
    await app.stop();
  }
}

/** From the click to the end of the first frame that shows the settings. */
async function framesUntilPainted({ page }: PracticeApp) {
  const frames = await framesAfterClick(page, '#btn-settings');
  await page.keyboard.press('Escape');
  return frames;
}
