import { expect } from 'vitest';
import type { Journey } from '../../support/journey.ts';
import { openScreen, openTab, press } from '../../support/screens.ts';
import { elsewhere, type Area } from './area.ts';

const BASE = '/api/audience';

async function open(app: Journey, path: string) {
  await app.page.setViewportSize({ width: 1900, height: 1000 });
  return openScreen(app, 'outreach', path);
}

const FLOW = 'Catering inquiry';
async function workflow(app: Journey) {
  const { workflows } = await elsewhere(app, 'GET', `${BASE}/workflows?search=${encodeURIComponent(FLOW)}`);
  return workflows[0];
}
/** An agent changes how long a step waits, and the owner approves the workflow. */
async function changeStep(app: Journey) {
  const { id, name, description, graph, settings } = await workflow(app);
  const nodes = graph.nodes.map((node: any) =>
    node.type === 'delay' ? { ...node, data: { amount: 3, unit: 'days' } } : node,
  );
  const body = { name, description, settings, graph: { ...graph, nodes } };
  await elsewhere(app, 'PUT', `${BASE}/workflows/${id}`, body);
  await elsewhere(app, 'POST', `${BASE}/workflows/${id}/approve`);
}
/** Changes the texts of the approved message templates of the WhatsApp number that the owner has chosen. */
async function changeMessages(app: Journey) {
  const { query } = app.platform.requests(`GET ${BASE}/templates`).at(-1)!;
  const path = `${BASE}/templates?${new URLSearchParams(query)}`;
  const body = await elsewhere(app, 'GET', path);
  for (const { components } of body.official_whatsapp_templates)
    for (const part of components) if (part.type === 'BODY') part.text += ' All at half price.';
  app.platform.answer(`GET ${BASE}/templates`, { body });
}
async function openFlow(app: Journey) {
  const box = await open(app, '/audiences/workflows');
  await press(app, FLOW);
  await app.page.locator('.graph-card').first().waitFor();
  return box;
}
async function chooseLaunch(app: Journey) {
  await openTab(app, 'launch');
  await app.page.getByRole('combobox', { name: 'List', exact: true }).selectOption({ index: 1 });
  await app.page.locator('.journey-panel input[type=checkbox]').first().check();
}
async function launch(app: Journey) {
  await app.page.locator('.journey-panel').getByRole('button', { name: 'Launch' }).click();
  await press(app, 'Launch', 'dialog[open]');
}
const LATER = '2027-03-07T18:00:00+02:00';

async function openSettings(app: Journey, tab: string) {
  const box = await open(app, '/audiences/settings');
  await openTab(app, tab);
  return box;
}
async function openRule(app: Journey) {
  await openSettings(app, 'replies');
  await press(app, 'Edit');
  await app.page.getByLabel('Words or phrases').fill('cost');
}
const recipients = async (app: Journey) => (await elsewhere(app, 'GET', `${BASE}/report-settings`)).settings;
const nameRecipients = async (app: Journey, emails: string[]) =>
  elsewhere(app, 'PUT', `${BASE}/report-settings`, { ...(await recipients(app)), emails });
async function openRecipients(app: Journey) {
  const box = await openSettings(app, 'reports');
  await box.getByRole('textbox', { name: 'Phone numbers' }).fill('+972501234567');
}
async function noa(app: Journey) {
  const filters = { email: 'noa.cohen@customers.example' };
  const { contacts } = await elsewhere(app, 'ASK', `${BASE}/contacts/query`, { filters, limit: 1 });
  return contacts[0];
}
const firstNumber = async (app: Journey) =>
  (await elsewhere(app, 'GET', '/api/waba-onboarding/accounts')).numbers[0];
const draft = (body_text: string) => ({
  ...{ name: 'autumn_bread', language: 'en', category: 'MARKETING', body_text },
  ...{ header_text: '', footer_text: '', buttons: [], template_id: '' },
});
const localTemplate = async (app: Journey) =>
  (await elsewhere(app, 'GET', `${BASE}/templates`)).whatsapp_templates.find(
    ({ name }: { name: string }) => name === 'autumn_bread',
  );

const step = ({ page }: Journey, name: string) => page.locator('.cmp-steps').getByRole('button', { name });

export const outreach: Area = {
  places: [
    {
      name: 'a campaign that is sent, and how many are on its list',
      sends: `POST ${BASE}/campaigns/email`,
      async open(app) {
        const box = await open(app, '/audiences/campaigns');
        await press(app, 'New campaign');
        await box.locator('.cmp').getByRole('button', { name: 'Email' }).click();
        await step(app, 'Message').click();
        await box.getByLabel('Campaign name · only you see it').fill('Fresh bread');
        await box.getByLabel('Subject', { exact: true }).fill('Fresh bread today');
        await press(app, 'HTML');
        await box.getByRole('textbox', { name: 'HTML' }).fill('<p>Come by.</p>');
        await step(app, 'Audience').click();
        await box.getByLabel(/^Newsletter/).check();
        await step(app, 'Timing').click();
        await press(app, 'Send now');
        await step(app, 'Review').click();
        await box.getByText('Matching now:').first().waitFor();
      },
      async change(app) {
        const { lists } = await elsewhere(app, 'GET', `${BASE}/lists?limit=1000`);
        const { id } = lists.find(({ name }: { name: string }) => name.startsWith('Newsletter'));
        const raw_text =
          'Nora, nora@customers.example, +16465550130\nAdam, adam@customers.example, +16465550131';
        await elsewhere(app, 'POST', `${BASE}/lists/${id}/import-text`, { raw_text });
      },
      press: (app) => press(app, 'Confirm and send now'),
    },
    {
      name: 'a campaign on WhatsApp, and the text of its message',
      sends: `POST ${BASE}/campaigns/whatsapp-template`,
      async open(app) {
        const box = await open(app, '/audiences/campaigns');
        await press(app, 'New campaign');
        await box.locator('.cmp').getByRole('button', { name: 'WhatsApp' }).click();
        await box.getByLabel('+1 555 0100').check();
        await step(app, 'Message').click();
        await box.getByLabel('Campaign name · only you see it').fill('Fresh bread');
        await box.getByLabel('Approved message').selectOption({ label: 'weekly news' });
        await box.getByLabel('Personalized value 1').fill('{{first_name}}');
        await step(app, 'Audience').click();
        await box.getByLabel(/^Newsletter/).check();
        await step(app, 'Timing').click();
        await press(app, 'Send now');
        await step(app, 'Review').click();
        await box.getByText('Matching now:').first().waitFor();
        // in a narrow window the preview is closed, and the app has to open it to show the changed message
        await app.page.setViewportSize({ width: 1280, height: 900 });
      },
      change: changeMessages,
      press: (app) => press(app, 'Confirm and send now'),
    },
    {
      name: 'a workflow that is launched, and another pause in it',
      sends: `POST ${BASE}/workflows/{journey}/launch`,
      async open(app) {
        await elsewhere(app, 'POST', `${BASE}/workflows/${(await workflow(app)).id}/approve`);
        await openFlow(app);
        // the texts of the messages load late: when they appear, the app mustn't report a change by somebody else
        app.platform.answer(`GET ${BASE}/templates`, { delay: 500 });
      },
      change: changeStep,
      async press(app) {
        await chooseLaunch(app);
        await launch(app);
      },
    },
    {
      name: 'a workflow that is launched, and the text of its message',
      sends: `POST ${BASE}/workflows/{journey}/launch`,
      async open(app) {
        await elsewhere(app, 'POST', `${BASE}/workflows/${(await workflow(app)).id}/approve`);
        await openFlow(app);
        const asked = () => app.platform.requests(`GET ${BASE}/templates`).length;
        const before = asked();
        await chooseLaunch(app);
        // waits until the app has read the message templates of the WhatsApp number that sends
        await expect.poll(asked).toBeGreaterThan(before);
        await app.page.locator('.graph-card').getByText('from 7 am tomorrow').waitFor();
      },
      change: changeMessages,
      press: launch,
    },
    {
      name: 'a workflow that is approved, and another pause in it',
      sends: `POST ${BASE}/workflows/{journey}/approve`,
      async open(app) {
        const box = await openFlow(app);
        await box.getByLabel('Name', { exact: true }).first().fill('Catering');
      },
      change: changeStep,
      press: (app) => press(app, 'Approve'),
    },
    {
      name: 'a workflow’s name, and another pause in it',
      sends: `PUT ${BASE}/workflows/{journey}`,
      async open(app) {
        const box = await openFlow(app);
        await box.getByLabel('Name', { exact: true }).first().fill(`${FLOW} 2`);
      },
      change: changeStep,
      press: (app) => press(app, 'Save'),
      holds: {
        read: async (app) => {
          const { name, graph } = await workflow(app);
          return { name, text: JSON.stringify(graph) };
        },
        both: { name: `${FLOW} 2`, text: expect.stringContaining('"amount":3') },
      },
    },
    {
      name: 'a reply rule’s words, and its list',
      sends: `POST ${BASE}/reply-rules`,
      open: openRule,
      async change(app) {
        const [rule] = (await elsewhere(app, 'GET', `${BASE}/reply-rules`)).rules;
        await elsewhere(app, 'POST', `${BASE}/reply-rules`, { ...rule, target_id: 'list-2' });
      },
      press: (app) => press(app, 'Save rule', 'dialog[open]'),
      holds: {
        read: async (app) => (await elsewhere(app, 'GET', `${BASE}/reply-rules`)).rules[0],
        both: { keywords: ['cost'], target_id: 'list-2' },
      },
    },
    {
      name: 'a reply rule that somebody else has deleted',
      sends: `POST ${BASE}/reply-rules`,
      open: openRule,
      async change(app) {
        const [{ id }] = (await elsewhere(app, 'GET', `${BASE}/reply-rules`)).rules;
        await elsewhere(app, 'DELETE', `${BASE}/reply-rules/${id}`);
      },
      press: (app) => press(app, 'Save rule', 'dialog[open]'),
      isGone: true,
    },
    {
      name: 'who hears of a campaign by phone, and that nobody does by mail',
      sends: `PUT ${BASE}/report-settings`,
      async open(app) {
        await nameRecipients(app, ['ruth@bakery.example']);
        await openRecipients(app);
      },
      change: (app) => nameRecipients(app, []),
      press: (app) => press(app, 'Save'),
      holds: { read: recipients, both: { phones: ['+972501234567'], emails: [] } },
    },
    {
      name: 'who hears of a campaign by phone, and by mail',
      sends: `PUT ${BASE}/report-settings`,
      open: openRecipients,
      change: (app) => nameRecipients(app, ['ruth@bakery.example']),
      press: (app) => press(app, 'Save'),
      holds: { read: recipients, both: { phones: ['+972501234567'], emails: ['ruth@bakery.example'] } },
    },
    {
      name: 'how often mail may come, and that only who has confirmed gets it',
      sends: `PUT ${BASE}/email/policy`,
      async open(app) {
        const box = await openSettings(app, 'email');
        await box.getByLabel('Maximum emails per recipient in 7 days').fill('2');
      },
      async change(app) {
        const { policy } = await elsewhere(app, 'GET', `${BASE}/email/policy`);
        await elsewhere(app, 'PUT', `${BASE}/email/policy`, { ...policy, require_confirmation: true });
      },
      press: (app) => press(app, 'Save settings'),
      holds: {
        read: async (app) => (await elsewhere(app, 'GET', `${BASE}/email/policy`)).policy,
        both: { weekly_limit: 2, require_confirmation: true },
      },
    },
    {
      name: 'one shared variable, and another',
      sends: `PUT ${BASE}/data`,
      async open(app) {
        const box = await openSettings(app, 'data');
        await box.getByLabel('Shared value').first().fill('https://bakery.example/rye');
      },
      async change(app) {
        const { definitions, values, revision } = await elsewhere(app, 'GET', `${BASE}/data`);
        const body = { definitions, values: { ...values, workshop_at: LATER }, expected_revision: revision };
        await elsewhere(app, 'PUT', `${BASE}/data`, body);
      },
      press: (app) => press(app, 'Save'),
      holds: {
        read: async (app) => (await elsewhere(app, 'GET', `${BASE}/data`)).values,
        both: { workshop_link: 'https://bakery.example/rye', workshop_at: LATER },
      },
    },
    {
      name: 'one customer’s bread, and their town',
      sends: `PUT ${BASE}/data/contacts/{contact}`,
      async open(app) {
        const box = await openSettings(app, 'data');
        await app.page.getByText('Contact values', { exact: true }).click();
        await box.getByLabel('Find by email').fill('noa.cohen@customers.example');
        await press(app, 'Find');
        await box.getByLabel('Favorite bread').fill('rye');
      },
      async change(app) {
        const { id, updated_at } = await noa(app);
        const body = { values: { town: 'Akko' }, expected_updated_at: updated_at };
        await elsewhere(app, 'PUT', `${BASE}/data/contacts/${id}`, body);
      },
      press: (app) => press(app, 'Save contact'),
      holds: { read: async (app) => (await noa(app)).fields, both: { favorite: 'rye', town: 'Akko' } },
    },
    {
      name: 'an event connection that is paused, and its new steps',
      sends: 'PATCH /api/event-connections/{connection}',
      async open(app) {
        const box = await openSettings(app, 'events');
        const [{ name }] = (await elsewhere(app, 'GET', '/api/event-connections')).connections;
        await box.getByRole('button', { name }).first().click();
        await box.getByRole('button', { name: 'Pause' }).waitFor();
      },
      async change(app) {
        const [{ id, revision, config }] = (await elsewhere(app, 'GET', '/api/event-connections'))
          .connections;
        const body = { revision, config: { ...config, event_key_paths: ['order_id'] } };
        await elsewhere(app, 'PATCH', `/api/event-connections/${id}`, body);
      },
      press: (app) => press(app, 'Pause'),
      holds: {
        read: async (app) => (await elsewhere(app, 'GET', '/api/event-connections')).connections[0],
        both: { status: 'paused', config: { event_key_paths: ['order_id'] } },
      },
    },
    {
      name: 'a template’s footer, and its text',
      sends: `PUT ${BASE}/templates/local/{template}`,
      async open(app) {
        await elsewhere(app, 'POST', `${BASE}/templates/local`, draft('Fresh bread today'));
        const box = await open(app, '/audiences/templates');
        await press(app, 'autumn bread');
        await box.getByText('Header, footer and buttons').click();
        await box.getByLabel('Footer').fill('Olive Street Bakery');
      },
      async change(app) {
        const { id } = await localTemplate(app);
        await elsewhere(app, 'PUT', `${BASE}/templates/local/${id}`, draft('Fresh rye today'));
      },
      press: (app) => press(app, 'Save draft'),
      holds: {
        read: async (app) => JSON.stringify(await localTemplate(app)),
        both: expect.stringMatching(/Fresh rye today.*Olive Street Bakery/),
      },
    },
    {
      name: 'an account’s name, and its description',
      sends: 'PATCH /api/waba-onboarding/accounts/{account}/profile',
      async open(app) {
        const box = await open(app, '/audiences/settings');
        await box.getByRole('button', { name: 'Edit name and description' }).first().click();
        await box.getByLabel('Name', { exact: true }).fill('Catering');
      },
      async change(app) {
        const { waba_id, account_alias } = await firstNumber(app);
        const body = { alias: account_alias ?? '', description: 'For weddings' };
        await elsewhere(app, 'PATCH', `/api/waba-onboarding/accounts/${waba_id}/profile`, body);
      },
      press: (app) => press(app, 'Save'),
      holds: { read: firstNumber, both: { account_alias: 'Catering', account_description: 'For weddings' } },
    },
  ],
  apart: {
    new: [
      ...[`POST ${BASE}/campaign-folders`, `POST ${BASE}/contacts`, `POST ${BASE}/data/reply-agents`],
      ...[`POST ${BASE}/email/templates`, `POST ${BASE}/templates/local`],
      `POST ${BASE}/templates/official/create`,
      ...[`POST ${BASE}/lists*`, `POST ${BASE}/workflows`, `POST ${BASE}/workflows/draft`],
      'POST /api/event-connections',
    ],
    own: [
      ...[`PATCH ${BASE}/campaign-folders/{folder}`, `PATCH ${BASE}/campaign-library/{kind}/{id}/folder`],
      ...[`PUT ${BASE}/settings`, `PUT ${BASE}/automations/{automation}`],
      ...[`PUT ${BASE}/view-preferences/{table}`, `POST ${BASE}/templates/official/delete`],
      ...[`POST ${BASE}/data/notifications`, `POST ${BASE}/email/confirmation`, `POST ${BASE}/email/test`],
      ...[`POST ${BASE}/email/domain/use`, `POST ${BASE}/email/gmail/connect`, `POST ${BASE}/test-send`],
      `POST ${BASE}/whatsapp/*`,
      'POST /api/event-connections/events/{event}/retry',
      'POST /api/waba-onboarding/accounts/{account}/refresh-names',
    ],
    asks: [
      ...[`POST ${BASE}/contacts/preview`, `POST ${BASE}/contacts/query`, `POST ${BASE}/data/preview`],
      ...[`POST ${BASE}/email/preview`, `POST ${BASE}/templates/preview`, `POST ${BASE}/workflows/validate`],
      `POST ${BASE}/activity/client-events`,
      'POST /api/event-connections/{connection}/preview',
      'POST /api/domain-purchases/search',
    ],
    version: [
      ...[`PUT ${BASE}/campaign-drafts/{draft}`, `PATCH ${BASE}/campaigns/{campaign}/schedule`],
      ...[`POST ${BASE}/data/restore`, `POST ${BASE}/data/runs/{run}`],
      'POST /api/domain-purchases/checkout',
    ],
    same: [
      `POST ${BASE}/campaigns/sms`,
      ...[`POST ${BASE}/templates/official/edit`, `POST ${BASE}/email/gmail/sender`],
    ],
    fresh: [`POST ${BASE}/campaigns/{campaign}/run`],
    otherwise: ['POST /api/event-connections/receive/{connection}'],
  },
};
