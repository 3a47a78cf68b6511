import { expect } from 'vitest';
import type { Journey } from '../../support/journey.ts';
import { openScreen, press } from '../../support/screens.ts';
import type { Area } from './area.ts';

const PATH = 'pages/Home.jsx';
const APP = { 'X-App-Id': 'app-orders' };

const code = ({ page }: Journey) => page.locator(`.studio-code[data-path="${PATH}"]`);
const fileNow = async ({ qv2 }: Journey) =>
  (await qv2.create.call('GET', `/api/appfiles/content?path=${PATH}`, null, APP)) as { content: string };

export const studio: Area = {
  places: [
    {
      name: 'a file of an app, which an agent has changed too',
      sends: 'POST /api/appfiles',
      async open(app) {
        await openScreen(app, 'studio');
        await app.text('.studio-messages > li').toContain('order bread');
        await app.page.getByRole('tab', { name: 'Code', exact: true }).click();
        await app.page.locator('.studio-files').getByText(PATH, { exact: true }).click();
        await code(app).fill((await code(app).inputValue()).replace('Order today', 'Order now'));
      },
      async change(app) {
        const { content } = await fileNow(app);
        const body = { path: PATH, content: `// Bakery\n${content}`, file_type: 'file' };
        await app.qv2.create.call('POST', '/api/appfiles', body, APP);
      },
      press: (app) => press(app, 'Save'),
      holds: {
        read: fileNow,
        both: { content: expect.stringMatching(/^\/\/ Bakery\n[^]*Order now/) },
      },
    },
    {
      name: 'an app that is published, and its address',
      sends: 'POST /api/apps/{app}/publish',
      async open(app) {
        await openScreen(app, 'studio');
        await app.text('.studio-messages > li').toContain('order bread');
        await app.page.getByRole('tab', { name: 'Publish', exact: true }).click();
        await app.page.locator('.studio-address').first().waitFor();
      },
      change: (app) =>
        app.qv2.create.call('POST', '/api/apps/app-orders/subdomain', { subdomain: 'olive-bread' }, APP),
      press: (app) => app.page.locator('#embed-host .ns-card button.primary').click(),
    },
  ],
  apart: {
    new: ['POST /api/apps/{app}/remix', 'POST /api/switching/*'],
    own: [
      ...['POST /api/revert/{version}', 'POST /api/revert-undo/{undo}'],
      ...['POST /api/apps/{app}/share/*', 'PATCH /api/apps/{app}/share/*', 'PATCH /api/switching/*'],
    ],
    fresh: ['POST /api/apps/{app}/subdomain'],
  },
};
