import type { PracticeApp } from '../support/practice-app.ts';
import type { Scene } from '../support/scene.ts';
import { openScreen } from '../support/screens.ts';

/** A picture of the social screen, taken when `open` has led from the calendar to the element `shows`. */
const scene = (name: string, shows: string, open: (app: PracticeApp) => unknown): Scene => ({
  name: `social-${name}`,
  prepare: async () => {},
  async atEachSize(app) {
    await openScreen(app, 'social', { view: 'gantt' });
    await view(1)(app); // the calendar opens with its last view, and a single day may have no post
    await app.page.locator('.shown .gantt-chip').first().waitFor();
    await open(app);
    await app.page.locator(shows).first().waitFor();
  },
});

const tool =
  (at: number) =>
  ({ page }: PracticeApp) =>
    page.locator('.hub-tools > button').nth(at).click();
const view =
  (at: number) =>
  ({ page }: PracticeApp) =>
    page.locator('.gantt-bar .segmented button').nth(at).click();

export const scenes = [
  scene('accounts', '.hub-connect', tool(0)),
  scene('settings', '.hub-switch', tool(1)),
  scene('series', '.hub-series li', tool(2)),
  scene('new-post', 'dialog.hub-schedule textarea', tool(4)),
  scene('post', '.hub-numbers, .hub-post-acts button', ({ page }) =>
    page.locator('.shown .gantt-chip').first().click(),
  ),
  scene('day', '[data-view=day] .gantt-cell', view(0)),
  scene('two-weeks', '[data-view=twoweeks] .gantt-cell', view(2)),
  scene('month', '[data-view=month] .gantt-cell', view(3)),
  scene('new-rule', '.hub-radios', async ({ page }) => {
    await page.locator('[data-tab=inbox]').click();
    await page.locator('[data-tab=auto]').click();
    await page.locator('.hub-auto button.primary').click();
  }),
];
