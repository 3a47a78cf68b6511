// How fast typing is in a long email, and whether opening the audience screen already loads the email editor.
import type { Figure } from '../support/figure.ts';
import { median } from '../support/figure.ts';
import { framesAfterKey } from '../support/frames.ts';
import { startPracticeApp } from '../support/practice-app.ts';
import { openScreen } from '../support/screens.ts';

const PREVIEW = 'POST /api/audience/email/preview';
const PARAGRAPH = '<p>Fresh bread from <strong>seven</strong> in the morning, every day but Saturday.</p>';
const LONG_MAIL = PARAGRAPH.repeat(50_000 / PARAGRAPH.length);

export async function measure(): Promise<Figure[]> {
  const app = await startPracticeApp();
  const { page, platform } = app;
  try {
    await app.mainView();
    await page.setViewportSize({ width: 1900, height: 1000 });
    const audience = await openScreen(app, 'outreach');
    await audience.locator('tbody tr').first().waitFor();
    const early = await page.evaluate(async () => {
      const scripts = performance.getEntriesByType('resource').filter(({ name }) => /\.js(\?|$)/.test(name));
      const texts = await Promise.all(scripts.map(async ({ name }) => (await fetch(name)).text()));
      return texts.filter((text) => /ProseMirror|DOMPurify/.test(text)).length;
    });

    await page.evaluate(`
      SCREENS.core.paths = { home: '/test/email', routes: ['/test', '/test/:place'] };
      screens.offer('core', loadMessagesScreen);
    `);
    const box = await openScreen(app, 'core');
    await box.getByLabel('Subject', { exact: true }).fill('Fresh bread');
    await box.getByRole('button', { name: 'HTML', exact: true }).click();
    await box.getByRole('textbox', { name: 'HTML' }).fill(LONG_MAIL);
    await box.getByRole('button', { name: 'Design', exact: true }).click();
    await box.locator('.ProseMirror p').first().click();
    await page.waitForTimeout(2000);
    const asked = () => platform.requests(PREVIEW).length;
    const before = asked();
    const typed: number[] = [];
    for (const letter of 'breadandrolls') typed.push(await framesAfterKey(page, letter));
    await page.waitForTimeout(2000);
    return [
      {
        name: 'a letter typed in the design editor, with 50 kB of mail and its preview',
        unit: 'frames',
        value: median(typed),
        mark: { atMost: 2 },
      },
      {
        name: 'previews asked for by a word and the pause after it',
        unit: 'requests',
        value: asked() - before,
        mark: { atMost: 1 },
      },
      {
        name: 'opening the audience: scripts with the editor or the sanitizer',
        unit: 'files',
        value: early,
        mark: { atMost: 0 },
      },
    ];
  } finally {
    await app.stop();
  }
}
