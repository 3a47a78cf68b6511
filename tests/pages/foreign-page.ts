// The main window with a page of another site beside the chat.
import type { Page } from 'playwright-core';
import { expect } from 'vitest';
import { openApp } from '../support/journey.ts';
import { startPracticeDesktop } from '../support/owners-desktop.ts';
import { stackedWindows, xdotool } from '../support/real-input.ts';
import { elsewhere, pageAt } from './linked-pages.ts';

const place = { x: 600, y: 100, width: 480, height: 400 };

/** Opens the app on a real display, with another site's page beside the chat. `click` uses a real mouse. */
export async function openWithForeignPage(env?: Record<string, string>) {
  const desktop = await startPracticeDesktop({ keepsKeys: false });
  const app = await openApp({ env: { ...desktop.env, ...env } });
  await app.mainView();
  await expect.poll(desktop.windows).toMatchObject([{ focused: true, maximised: true }]);
  await app.qv2.previewOpen(elsewhere(app, 'hello'));
  await app.qv2.previewPlace(place);
  const foreign = await pageAt(app, elsewhere(app, 'hello'));
  await foreign.locator('input').waitFor();
  const [window] = await stackedWindows(desktop.display);
  // the browser may draw the page before it sends mouse events there
  let moves = 0;
  const reachesPage = async () => {
    await xdotool('mousemove', window!.x + place.x + 200 + (++moves % 2), window!.y + place.y + 200);
    return foreign.evaluate(() => document.documentElement.matches(':hover'));
  };
  await expect.poll(reachesPage).toBe(true);

  async function click(page: Page, selector: string, button: number) {
    const box = (await page.locator(selector).boundingBox())!;
    const corner = page === foreign ? place : { x: 0, y: 0 };
    const [x, y] = [window!.x + corner.x + box.x + 12, window!.y + corner.y + box.y + box.height / 2];
    await xdotool('mousemove', Math.round(x), Math.round(y), 'click', button);
  }
  const fields = [
    [app.page, '#input'],
    [foreign, 'input'],
  ] as const;
  return { desktop, app, fields, click };
}
