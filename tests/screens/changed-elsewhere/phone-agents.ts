import { expect } from 'vitest';
import type { Journey } from '../../support/journey.ts';
import { openScreen, openTab, press } from '../../support/screens.ts';
import { elsewhere, nowAnswers, type Area } from './area.ts';

const AGENTS = '/api/voice-flows';
const CALLING = '/api/voice-campaigns';
const BALANCE = '/api/voice-calls/wallet';

const inDialog = (app: Journey, name: string) => press(app, name, 'dialog[open]');
async function openNumbers(app: Journey) {
  await app.page.setViewportSize({ width: 1440, height: 1000 });
  (await app.platform.area('phone')).setBalance('owner-dana', 3000);
  await openScreen(app, 'phone', '/voice-agents?numbers=1');
  return app.page.locator('dialog.vn-numbers');
}
/** Opens the phone balance, for an owner with a saved card and automatic top-ups of $100. */
async function openTopUp(app: Journey) {
  const amounts = { threshold_usd: 5, amount_usd: 100 };
  await elsewhere(app, 'POST', `${BALANCE}/auto-recharge/setup`, amounts);
  app.platform.finishErrand('checkout');
  const hasCard = async () => (await elsewhere(app, 'GET', BALANCE)).auto_recharge.enabled;
  await expect.poll(hasCard).toBe(true);
  const numbers = await openNumbers(app);
  await numbers.locator('[data-tab=wallet]').click();
  await numbers.getByText('Visa •••• 4242').waitFor();
}
const lowerTopUp = (app: Journey) =>
  elsewhere(app, 'PUT', `${BALANCE}/auto-recharge`, { enabled: true, threshold_usd: 5, amount_usd: 20 });
async function firstLead(app: Journey) {
  const asked = app.platform.requests(`GET ${AGENTS}/leads/{lead}`).at(-1)!;
  return elsewhere(app, 'GET', asked.path);
}
const callAlso = (app: Journey, id: string, csv: string) =>
  elsewhere(app, 'POST', `${CALLING}/${id}/contacts`, {
    ...{ csv, default_country: 'US', consent_source: 'form', preview: false },
  });
async function openStart(app: Journey) {
  const { config } = await elsewhere(app, 'GET', `${CALLING}/campaign-feedback`);
  const { id } = await elsewhere(app, 'POST', CALLING, { config: { ...config, name: 'Spring calls' } });
  await callAlso(app, id, 'Nora,+16465550130');
  await openScreen(app, 'phone');
  await press(app, 'Campaigns');
  const dialog = app.page.getByRole('dialog', { name: 'Voice campaigns' });
  await dialog.locator('.vc-list').getByRole('button', { name: 'Spring calls' }).click();
  await inDialog(app, 'Start');
  await dialog.getByLabel('I confirm this statement').check();
  await dialog.getByText('People to call: up to 1').waitFor();
}
async function springCalls(app: Journey): Promise<string> {
  const { campaigns } = await elsewhere(app, 'GET', CALLING);
  return campaigns.find(({ name }: { name: string }) => name === 'Spring calls').id;
}
async function raiseCampaign(app: Journey) {
  const id = await springCalls(app);
  const { version, config } = await elsewhere(app, 'GET', `${CALLING}/${id}`);
  await elsewhere(app, 'PUT', `${CALLING}/${id}`, { version, config: { ...config, budget_usd: 500 } });
}

export const phoneAgents: Area = {
  places: [
    {
      name: 'a phone number is bought, and its price',
      sends: `POST ${AGENTS}/numbers`,
      async open(app) {
        const numbers = await openNumbers(app);
        await inDialog(app, 'Get a number');
        await inDialog(app, 'Find numbers');
        await numbers.getByText('$2.00 is charged from your balance now.').waitFor();
      },
      change: (app) =>
        nowAnswers(app, `${AGENTS}/numbers/offers`, ({ offers }) => (offers[0].monthly_cents = 400)),
      async press(app) {
        await app.page.getByRole('button', { name: /^Buy \S* for / }).click();
        await inDialog(app, 'Buy number');
      },
    },
    {
      name: 'a paused phone number is paid again, and its price',
      sends: `POST ${AGENTS}/numbers/{id}/renew`,
      open: async (app) => (await openNumbers(app)).getByRole('button', { name: 'Pay now' }).waitFor(),
      change: (app) =>
        nowAnswers(app, `${AGENTS}/numbers`, ({ numbers }) => {
          for (const one of numbers) one.monthly_cents = 400;
        }),
      press: (app) => inDialog(app, 'Pay now'),
    },
    {
      name: 'a paused phone number that somebody else has paid',
      sends: `POST ${AGENTS}/numbers/{id}/renew`,
      open: async (app) => (await openNumbers(app)).getByRole('button', { name: 'Pay now' }).waitFor(),
      async change(app) {
        const { numbers } = await elsewhere(app, 'GET', `${AGENTS}/numbers`);
        const { id } = numbers.find(({ status }: { status: string }) => status === 'paused');
        await elsewhere(app, 'POST', `${AGENTS}/numbers/${id}/renew`);
      },
      press: (app) => inDialog(app, 'Pay now'),
      isGone: true,
    },
    {
      name: 'the automatic top-up is turned on, and its amount',
      sends: `PUT ${BALANCE}/auto-recharge`,
      async open(app) {
        await openTopUp(app);
        await inDialog(app, 'Turn off auto top-up');
        await app.page.getByRole('button', { name: 'Turn on auto top-up' }).waitFor();
      },
      async change(app) {
        await lowerTopUp(app);
        await elsewhere(app, 'PUT', `${BALANCE}/auto-recharge`, { enabled: false });
      },
      press: (app) => inDialog(app, 'Turn on auto top-up'),
    },
    {
      name: 'the automatic top-up, and its other amount',
      sends: `PUT ${BALANCE}/auto-recharge`,
      async open(app) {
        await openTopUp(app);
        await app.page.getByLabel(/^When the balance drops under/).fill('9');
      },
      change: lowerTopUp,
      press: (app) => inDialog(app, 'Save threshold and amount'),
      holds: {
        read: async (app) => (await elsewhere(app, 'GET', BALANCE)).auto_recharge,
        both: { threshold_cents: 900, amount_cents: 2000 },
      },
    },
    {
      name: 'a card for the automatic top-up, and its amount',
      sends: `POST ${BALANCE}/auto-recharge/setup`,
      open: openTopUp,
      change: lowerTopUp,
      press: (app) => inDialog(app, 'Replace the card'),
    },
    {
      name: 'a lead’s notes, and its next step',
      sends: `PUT ${AGENTS}/leads/{lead}`,
      async open(app) {
        const box = await openScreen(app, 'phone');
        await openTab(app, 'leads');
        await box.locator('.voice-leads .web-row').first().click();
        await box.getByLabel('Business notes').fill('Has a dog');
      },
      async change(app) {
        const { work_version: version, ...lead } = await firstLead(app);
        const { status, notes, due_at } = lead;
        const body = { status, notes, due_at, next_step: 'Send the price list', version };
        await elsewhere(app, 'PUT', `${AGENTS}/leads/${lead.id}`, body);
      },
      press: (app) => press(app, 'Save follow-up'),
      holds: { read: firstLead, both: { notes: 'Has a dog', next_step: 'Send the price list' } },
    },
    {
      name: 'a calling campaign is started, and its budget',
      sends: `POST ${CALLING}/{campaign}/status`,
      open: openStart,
      change: raiseCampaign,
      press: (app) => inDialog(app, 'Confirm and start'),
    },
    {
      name: 'a calling campaign is started, and who else is on its list',
      sends: `POST ${CALLING}/{campaign}/status`,
      open: openStart,
      change: async (app) => callAlso(app, await springCalls(app), 'Adam,+16465550131'),
      press: (app) => inDialog(app, 'Confirm and start'),
    },
  ],
  apart: {
    new: [
      ...[`POST ${AGENTS}/profiles`, `POST ${AGENTS}/templates`, `POST ${AGENTS}/profiles/{profile}/lines`],
      ...[`POST ${CALLING}`, `POST ${CALLING}/{campaign}/contacts`],
    ],
    own: [
      `POST ${AGENTS}/numbers/{id}/release`,
      `POST ${AGENTS}/profiles/{profile}/connections/{event}/retry`,
      `POST ${AGENTS}/profiles/{profile}/webhook/{delivery}/retry`,
      ...[`POST ${CALLING}/dnc`, `POST ${CALLING}/{campaign}/rehearsal`],
      ...[`POST ${BALANCE}/checkout`, `POST ${BALANCE}/auto-recharge/confirm`],
    ],
    asks: [
      ...[`POST ${AGENTS}/validate`, `POST ${AGENTS}/profiles/{profile}/author`],
      `POST ${AGENTS}/profiles/{profile}/connections/preview`,
      `POST ${AGENTS}/profiles/{profile}/service/*`,
      `POST ${CALLING}/estimate`,
    ],
    version: [
      ...[`PUT ${AGENTS}/profiles/{profile}`, `POST ${AGENTS}/profiles/{profile}/publish`],
      `POST ${AGENTS}/profiles/{profile}/revisions/{revision}/restore`,
      `PUT ${AGENTS}/profiles/{profile}/requests/{request}`,
      `PUT ${AGENTS}/profiles/{profile}/service`,
      `PUT ${AGENTS}/profiles/{profile}/connections/status`,
      `PUT ${AGENTS}/profiles/{profile}/webhook`,
      `POST ${AGENTS}/profiles/{profile}/call-me`,
      ...[`POST ${AGENTS}/profiles/{profile}/optimize`, `POST ${AGENTS}/profiles/{profile}/simulate`],
      ...[`POST ${AGENTS}/runs/{run}/turn`, `POST ${AGENTS}/leads/{lead}/analyze`],
      ...[`PUT ${AGENTS}/templates/{template}`, `PUT ${AGENTS}/templates/{template}/status`],
      ...[`PUT ${CALLING}/{campaign}`, `POST ${CALLING}/{campaign}/attestation`],
    ],
  },
};
