import { director, dispatch, openLiveTeam, openPalette, openSchool } from '../support/live-team.ts';
import type { PracticeApp } from '../support/practice-app.ts';
import type { Scene } from '../support/scene.ts';

/** A team leader, two colleagues and a temporary helper at work, one agent that failed and one that asks. */
async function atWork(app: PracticeApp) {
  await openSchool(app);
  const canvas = await openLiveTeam(app);
  await openPalette(canvas);
  await dispatch(canvas, 'enroll', '#fail');
  await dispatch(canvas, 'social', '#ask');
  await dispatch(canvas, 'managing', '#team 60');
  await canvas.keyboard.press('Escape');
  await canvas.locator(`.wc.s-waiting[data-id="${director}"]`).waitFor();
  return canvas;
}

const view = (name: string, press: string[]): Scene => ({
  name: `live-team-${name}`,
  prepare: async () => {},
  async window(app) {
    const canvas = await atWork(app);
    for (const button of press) await canvas.getByRole('button', { name: button, exact: true }).click();
    await canvas.waitForTimeout(1000); // cards move to their places
    return canvas;
  },
  async switchTheme(canvas, theme) {
    await canvas.locator('.wc, .node').first().waitFor(); // another language reloads the page
    if (!(await canvas.locator(`html[data-theme=${theme}]`).count()))
      await canvas.locator('#hdr > button:not(.wa-phone)').click();
  },
});

export const scenes = [view('cards', []), view('org-chart', ['Org chart']), view('map', ['Map'])];
