// Checks that screen readers can tell the buttons of the panels apart by their names. `walk.journey.ts` checks this for
// the business screens.
import { expect, test } from 'vitest';
import { sharedApp } from '../support/journey.ts';
import { namesakes } from '../support/namesakes.ts';
import { openPanel, panels } from '../support/work-panels.ts';

test('no two buttons of a panel have the same accessible name', { timeout: 120_000 }, async () => {
  const app = await sharedApp();
  const findings: string[] = [];
  for (const id of panels) {
    const panel = await openPanel(app, id);
    const hasRead = async () =>
      (await panel.innerText()).trim() !== '' && !(await panel.locator('.load-note:visible').count());
    await expect.poll(hasRead).toBe(true);
    findings.push(...(await app.page.evaluate(namesakes, '#view-main')).map((what) => `${id}: ${what}`));
  }
  expect(findings).toEqual([]);
});

test('a button’s accessible name contains its row’s, also after either has moved', async () => {
  const { page } = await sharedApp();
  await page.evaluate(() => {
    const rows = `
      <li><p data-row-name>One</p><b>Published</b><button id="moves">Open</button></li>
      <li id="other"><p data-row-name>Two</p></li>`;
    document.querySelector('#view-main')!.insertAdjacentHTML('beforeend', rows);
  });
  const name = () =>
    page
      .locator('#moves')
      .evaluate((button) => button.ariaLabelledByElements?.map((part) => part.textContent));
  await expect.poll(name).toEqual(['Open', 'One']);
  await page.evaluate(() => document.querySelector('#other')!.append(document.querySelector('#moves')!));
  await expect.poll(name).toEqual(['Open', 'Two']);
  await page.evaluate(() => {
    document.querySelector('#other p')!.outerHTML = '<h3 data-row-name>Three</h3>';
  });
  await expect.poll(name).toEqual(['Open', 'Three']);
});
