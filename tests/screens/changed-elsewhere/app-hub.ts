import { openScreen, openTab, press } from '../../support/screens.ts';
import { elsewhere, nowAnswers, type Area } from './area.ts';

const BASE = '/api/apphub';

export const appHub: Area = {
  places: [
    {
      name: 'a proposal that is chosen, and its price',
      sends: `POST ${BASE}/proposals/{proposal}/select`,
      async open(app) {
        await openScreen(app, 'app_hub');
        await openTab(app, 'mine');
        await app.page.locator('.app-hub-rows li', { hasText: 'Wholesale' }).getByRole('button').click();
        await app.page.locator('.app-hub-proposal').first().waitFor();
      },
      async change(app) {
        const { tenders } = await elsewhere(app, 'GET', `${BASE}/my-tenders`);
        const { id } = tenders.find(({ title }: { title: string }) => title.includes('Wholesale'));
        await nowAnswers(app, `${BASE}/tenders/${id}`, ({ proposals }) => (proposals[0].price += 400));
      },
      async press(app) {
        await press(app, 'Choose as winner');
        await press(app, 'Choose as winner', 'dialog:modal');
      },
    },
  ],
  apart: { new: [`POST ${BASE}/tenders`, `POST ${BASE}/proposals`] },
};
