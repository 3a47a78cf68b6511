// The window's shortcuts while another of its pages has the keyboard. Only real keys show to whom they go.
import type { Locator } from 'playwright-core';
import { expect, test } from 'vitest';
import { openApp } from '../support/journey.ts';
import { openLiveTeam } from '../support/live-team.ts';
import { hasPracticeDesktop, startPracticeDesktop } from '../support/owners-desktop.ts';
import { xdotool } from '../support/real-input.ts';
import { elsewhere, pageAt } from './linked-pages.ts';
import { follow, offerLinks } from './preview.ts';

test.skipIf(!hasPracticeDesktop)(
  'they work in the live team and in a preview, which get the keys back from a palette that led nowhere',
  { timeout: 180_000 },
  async () => {
    const desktop = await startPracticeDesktop({ keepsKeys: false });
    const app = await openApp({ env: desktop.env });
    const { page } = app;
    await app.mainView();
    await expect.poll(desktop.windows).toMatchObject([{ focused: true }]);

    const canvas = await openLiveTeam(app);
    const command = canvas.locator('.pal[open] textarea');
    await xdotool('key', 'ctrl+k'); // its own
    await command.waitFor();
    expect(await page.locator('.command-palette').count()).toBe(0);
    await xdotool('key', 'ctrl+l');
    await getsKeys(page.locator('#input'), 'r');
    expect(await command.inputValue()).toBe('');
    await page.locator('#btn-team-live').click();

    await offerLinks(app, { Hello: elsewhere(app, 'hello') });
    await follow(app, 'Hello');
    const preview = await pageAt(app, elsewhere(app, 'hello'));
    await expect
      .poll(() => page.evaluate(() => document.activeElement?.getAttribute('data-tab')))
      .toBe('preview');
    const field = preview.locator('input');
    await field.focus();
    await xdotool('key', 'F6');
    await getsKeys(field, 'o');
    await xdotool('key', 'ctrl+k');
    await page.locator('.command-palette input:focus').waitFor();
    await xdotool('key', 'Escape');
    await getsKeys(field, 'a');
  },
);

/** Driven pages all believe that they have the focus, so only typing tells. */
const getsKeys = (field: Locator, letter: string) =>
  expect
    .poll(async () => {
      await xdotool('type', letter);
      return field.inputValue();
    })
    .toContain(letter);
