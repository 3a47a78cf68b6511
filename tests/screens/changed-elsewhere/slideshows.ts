import type { Journey } from '../../support/journey.ts';
import { openScreen, openTab, press } from '../../support/screens.ts';
import { elsewhere, type Area } from './area.ts';

const MAKER = '/api/creative-generator';
const AUTOMATIONS = '/api/slideshow-automations';

async function openSlideshow(app: Journey) {
  const { page } = app;
  await openScreen(app, 'graphics');
  await openTab(app, 'slideshow');
  await app.text('.ss-history summary').toBe('Earlier slideshows (30)');
  await page.locator('.ss-history summary').click();
  await page.locator('.ss-item').first().getByRole('button', { name: 'Load', exact: true }).click();
  await page.locator('.ss-slide img').first().waitFor();
}
const firstSlideshow = async (app: Journey) =>
  (await elsewhere(app, 'GET', `${MAKER}/slideshow-history?limit=1`)).items[0];
const firstAutomation = async (app: Journey) =>
  (await elsewhere(app, 'GET', AUTOMATIONS)).automations.find(
    ({ name }: { name: string }) => name !== 'My slideshows',
  );

export const slideshows: Area = {
  places: [
    {
      name: 'a slideshow on its way to Instagram, and a slide that was drawn anew',
      sends: `POST ${MAKER}/slideshow-history/{id}/social-publish`,
      open: openSlideshow,
      change: async (app) =>
        elsewhere(app, 'POST', `${MAKER}/regenerate-slide`, {
          history_id: (await firstSlideshow(app)).id,
          index: 2,
          note: 'Half price today',
        }),
      press: (app) => press(app, 'Publish to Instagram'),
    },
    {
      name: 'the name of an automation, and how often it runs',
      sends: `PATCH ${AUTOMATIONS}/{id}`,
      async open(app) {
        await openScreen(app, 'video');
        await openTab(app, 'automation');
        const { name } = await firstAutomation(app);
        const row = app.page.locator('section[aria-label="Your automations"] > ol > li', { hasText: name });
        await row.first().getByRole('button', { name: 'Edit' }).click();
        await app.page.getByLabel('Automation name').fill('A tip on Sundays');
      },
      change: async (app) =>
        elsewhere(app, 'PATCH', `${AUTOMATIONS}/${(await firstAutomation(app)).id}`, {
          interval_minutes: 10_080,
        }),
      press: (app) => press(app, 'Save changes'),
      holds: { read: firstAutomation, both: { name: 'A tip on Sundays', interval_minutes: 10_080 } },
    },
  ],
  apart: {
    new: [
      ...[`POST ${MAKER}/generate*`, `POST ${MAKER}/clone-reference`, `POST ${MAKER}/batch-plan`],
      ...[`POST ${AUTOMATIONS}`, `POST ${AUTOMATIONS}/reference-assets`],
      ...[`POST ${AUTOMATIONS}/{id}/duplicate`, `POST ${AUTOMATIONS}/{id}/feedback`],
    ],
    own: [
      ...[`POST ${MAKER}/slideshow-history/{id}/rate`, `POST ${AUTOMATIONS}/{id}/run-now`],
      `PATCH ${AUTOMATIONS}/{id}/feedback/{note}`,
    ],
    version: [`PUT ${MAKER}/workspace`],
    fresh: [
      ...[
        `POST ${MAKER}/slideshow-history/{id}/tiktok-draft`,
        `POST ${MAKER}/slideshow-history/{id}/tiktok-publish`,
      ],
      ...[`POST ${MAKER}/update-slideshow-script`, `POST ${MAKER}/edit-slideshow-script`],
      ...[`POST ${MAKER}/render-slideshow-images`, `POST ${MAKER}/rerender-slide`],
      ...[`POST ${MAKER}/regenerate-slide`, `POST ${MAKER}/insert-slide`],
    ],
    asks: [`POST ${MAKER}/analyze-landing`],
  },
};
