import type { Journey } from '../../support/journey.ts';
import { openScreen, press, rowButton } from '../../support/screens.ts';
import { elsewhere, type Area } from './area.ts';

const BASE = '/api/connections';
const VIEW = `${BASE}/instances/connection-photos`;

const listed = async (app: Journey, provider: string) =>
  (await elsewhere(app, 'GET', `${BASE}/instances?provider=${provider}`)).instances[0];

const NUMBERS = '/api/waba-onboarding/accounts';
const firstNumber = async (app: Journey) => (await elsewhere(app, 'GET', NUMBERS)).numbers[0];

async function openTab(app: Journey, tab: string) {
  const box = await openScreen(app, 'channels');
  await box.locator(`[data-tab=${tab}]`).click();
}
const save = (app: Journey) => press(app, 'Save', 'dialog[open]');
const folders = (...names: string[]) => names.map((name) => ({ id: `folder-${name.toLowerCase()}`, name }));

export const connections: Area = {
  places: [
    {
      name: 'the folders that agents may read, and a folder that was taken from them',
      sends: `PUT ${BASE}/instances/{id}`,
      async open(app) {
        await elsewhere(app, 'PUT', VIEW, {
          scope: { all_drive: false, folders: folders('Photos', 'Recipes') },
        });
        await openTab(app, 'drive');
        await rowButton(app, 'Photos for the website', 'folders').click();
        await app.page.locator('dialog[open]').getByText('Suppliers').waitFor();
      },
      change: (app) =>
        elsewhere(app, 'PUT', VIEW, { scope: { all_drive: false, folders: folders('Photos') } }),
      press: save,
      holds: { read: (app) => listed(app, 'google_drive'), both: { scope: { folders: folders('Photos') } } },
    },
    {
      name: 'the name of a connection, and an ad account that it no longer covers',
      sends: `PUT ${BASE}/instances/{id}`,
      async open(app) {
        await elsewhere(app, 'POST', `${BASE}/facebook/connect`, { token: 'right' });
        const scope = { ad_account_ids: ['act_4400100', 'act_4400137'] };
        await elsewhere(app, 'POST', `${BASE}/instances`, { provider: 'facebook', label: 'Cakes', scope });
        await openTab(app, 'facebook');
        await press(app, 'Accounts & agents');
        const dialog = app.page.locator('dialog[open]');
        await dialog.getByText('Ad accounts (2)').waitFor();
        await dialog.getByLabel('Name').fill('Cakes and bread');
      },
      change: async (app) =>
        elsewhere(app, 'PUT', `${BASE}/instances/${(await listed(app, 'facebook')).id}`, {
          scope: { ad_account_ids: ['act_4400137'] },
        }),
      press: save,
      holds: {
        read: (app) => listed(app, 'facebook'),
        both: { label: 'Cakes and bread', scope: { ad_account_ids: ['act_4400137'] } },
      },
    },
    {
      name: 'the name of a view, and a folder that was taken from it',
      sends: `PUT ${BASE}/instances/{id}`,
      async open(app) {
        await openTab(app, 'drive');
        await rowButton(app, 'Photos for the website', 'rename').click();
        await app.page.getByRole('textbox', { name: 'Rename this view' }).fill('Pictures');
      },
      change: (app) =>
        elsewhere(app, 'PUT', VIEW, { scope: { all_drive: false, folders: folders('Recipes') } }),
      press: (app) => press(app, 'Rename', 'dialog[open]'),
      holds: {
        read: (app) => listed(app, 'google_drive'),
        both: { label: 'Pictures', scope: { folders: folders('Recipes') } },
      },
    },
    {
      name: 'what a number’s account is for, and its name',
      sends: `PATCH ${NUMBERS}/{account}/profile`,
      async open(app) {
        await openTab(app, 'whatsapp');
        await press(app, 'Edit name and description of this account');
        await app.page.getByRole('textbox', { name: 'Description' }).fill('Orders only');
      },
      async change(app) {
        const { waba_id, account_description: description } = await firstNumber(app);
        await elsewhere(app, 'PATCH', `${NUMBERS}/${waba_id}/profile`, { alias: 'Front desk', description });
      },
      press: (app) => press(app, 'Save'),
      holds: { read: firstNumber, both: { account_alias: 'Front desk', account_description: 'Orders only' } },
    },
  ],
  apart: {
    new: [
      ...[`POST ${BASE}/instances`, `POST ${BASE}/secrets`, `POST ${BASE}/apps/{slug}/connect`],
      ...[`POST ${BASE}/connectors/{provider}/connect`, `POST ${BASE}/facebook/connect*`],
      ...[`POST ${BASE}/gmail/connect`, `POST ${BASE}/imap/connect`, `POST ${BASE}/mcp/connect`],
      `POST ${BASE}/google-drive/import`,
    ],
    own: [
      ...[`POST ${BASE}/connectors/{provider}/disconnect`, `POST ${BASE}/facebook/disconnect`],
      ...[`POST ${BASE}/facebook/refresh-token`, `POST ${BASE}/google-drive/disconnect`],
      ...[`POST ${BASE}/secrets/{id}/*`, `PATCH ${BASE}/instances/{id}/grants`],
      ...[`POST ${BASE}/zernio/disconnect`, `POST ${NUMBERS}/{account}/refresh-names`],
    ],
    fresh: [
      ...[`PUT ${BASE}/instances/{id}/grants`, `PUT ${BASE}/secrets/{id}/grants`],
      `PUT ${BASE}/imap/{id}/agents`,
    ],
    asks: [`POST ${BASE}/zernio/oauth/*`, `POST ${BASE}/zernio/slots/checkout`],
  },
};
