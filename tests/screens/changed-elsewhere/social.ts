import { expect } from 'vitest';
import type { Journey } from '../../support/journey.ts';
import { openScreen, openTab, press } from '../../support/screens.ts';
import { elsewhere, type Area } from './area.ts';

const BASE = '/api/content';

async function openItem(app: Journey, title: string, tab: string) {
  await openScreen(app, 'social');
  await app.page.locator('.hub-card', { hasText: title }).click();
  await app.text('.review h2').toBe(title);
  await openTab(app, tab);
}
const itemNow = async (app: Journey, title: string) => {
  const { items } = await elsewhere(app, 'GET', `${BASE}/items`);
  const { id } = items.find((one: { title: string }) => one.title === title);
  return elsewhere(app, 'GET', `${BASE}/items/${id}`);
};
const changeItem = async (app: Journey, title: string, change: object) =>
  elsewhere(app, 'PATCH', `${BASE}/items/${(await itemNow(app, title)).item.id}`, change);
async function writeText(app: Journey, title: string, caption: string) {
  const { item, copy } = await itemNow(app, title);
  return elsewhere(app, 'PUT', `${BASE}/items/${item.id}/copy/default`, { ...copy[0], caption });
}

const SOURDOUGH = 'Feeding a 12-year-old sourdough';
const WINDOW = 'The window on Saturday morning';
const LOST = 'Bring your own mug';
const HIRING = 'We’re looking for a night baker';
const onInstagram = async (app: Journey) =>
  (await itemNow(app, SOURDOUGH)).slots.find(
    ({ platform }: { platform: string }) => platform === 'instagram',
  );
const LATER = '2099-03-01T10:00:00Z';

const replyRule = async (app: Journey) => (await elsewhere(app, 'GET', `${BASE}/autoreplies`)).rules[0];

export const social: Area = {
  places: [
    {
      name: 'the form of a planned post, and its day',
      sends: `PATCH ${BASE}/slots/{slot}`,
      async open(app) {
        await openItem(app, SOURDOUGH, 'posts');
        await app.page.locator('.review-panel .hub-post', { hasText: 'Instagram' }).click();
        await press(app, 'Change', 'dialog[open]');
        await press(app, 'Story', '.hub-schedule');
      },
      change: async (app) =>
        elsewhere(app, 'PATCH', `${BASE}/slots/${(await onInstagram(app)).id}`, { scheduled_at: LATER }),
      press: (app) => press(app, 'Save', '.hub-schedule'),
      holds: { read: onInstagram, both: { format: 'story', scheduled_at: expect.stringMatching(/^2099/) } },
    },
    {
      name: 'a post that is planned, and its text',
      sends: `POST ${BASE}/slots`,
      async open(app) {
        (await app.platform.area('social')).offerCheck(false); // otherwise the form warns about the picture's shape
        await writeText(app, WINDOW, 'Bread from six.');
        await openItem(app, WINDOW, 'copy');
        await press(app, 'Schedule', '.review-acts');
        await app.page.locator('.hub-schedule .hub-caption').getByText('Bread from six.').waitFor();
      },
      change: (app) => writeText(app, WINDOW, 'Everything at half price.'),
      press: (app) => press(app, 'Schedule', '.hub-schedule'),
    },
    {
      name: 'a post that failed and is sent again, and its text',
      sends: `POST ${BASE}/slots/{slot}/retry`,
      async open(app) {
        await writeText(app, LOST, 'Half a shekel less.');
        await openItem(app, LOST, 'posts');
        await app.page.locator('.review-panel .hub-post', { hasText: 'Threads' }).click();
        await app.page.locator('dialog[open] .hub-caption').getByText('Half a shekel less.').waitFor();
      },
      change: (app) => writeText(app, LOST, 'Everything at half price.'),
      press: (app) => press(app, 'Try again', 'dialog[open]'),
    },
    {
      name: 'the text of a post that is approved',
      sends: `POST ${BASE}/items/{item}/approve`,
      open: (app) => openItem(app, HIRING, 'comments'),
      change: (app) => writeText(app, HIRING, 'We pay double.'),
      press: (app) => press(app, 'Approve the text'),
    },
    {
      name: 'the hook of a post, and its text',
      sends: `PUT ${BASE}/items/{item}/copy/{platform}`,
      async open(app) {
        await openItem(app, HIRING, 'copy');
        await app.page.getByLabel('Hook').fill('Early bird?');
      },
      change: (app) => writeText(app, HIRING, 'From midnight to seven.'),
      press: (app) => press(app, 'Save'),
      holds: {
        read: async (app) => (await itemNow(app, HIRING)).copy[0],
        both: { hook: 'Early bird?', caption: 'From midnight to seven.' },
      },
    },
    {
      name: 'the title of an item, and its notes',
      sends: `PATCH ${BASE}/items/{item}`,
      async open(app) {
        await openItem(app, HIRING, 'details');
        await app.page.getByLabel('Tags').fill('jobs');
      },
      change: (app) => changeItem(app, HIRING, { brief: 'Only until June' }),
      press: (app) => press(app, 'Save changes'),
      holds: {
        read: async (app) => (await itemNow(app, HIRING)).item,
        both: { tags: ['jobs'], brief: 'Only until June' },
      },
    },
    {
      name: 'the text of an automatic reply, and that it was stopped',
      sends: `PATCH ${BASE}/autoreplies/{rule}`,
      async open(app) {
        await openScreen(app, 'social');
        await openTab(app, 'inbox');
        await openTab(app, 'auto');
        await press(app, 'Edit');
        await app.page.getByLabel('The public reply').fill('Hi {name}, from 7 to 19.');
      },
      change: (app) => elsewhere(app, 'PATCH', `${BASE}/autoreplies/reply-hours`, { active: false }),
      press: (app) => press(app, 'Save', 'dialog[open]'),
      holds: { read: replyRule, both: { reply_text: 'Hi {name}, from 7 to 19.', active: false } },
    },
  ],
  apart: {
    new: [
      ...[
        `POST ${BASE}/autoreplies`,
        `POST ${BASE}/brain/rules`,
        `POST ${BASE}/businesses`,
        `POST ${BASE}/chat`,
      ],
      ...[`POST ${BASE}/chat/files`, `POST ${BASE}/items`, `POST ${BASE}/items/{item}/comments`],
      ...[
        `POST ${BASE}/items/{item}/import`,
        `POST ${BASE}/items/{item}/uploads`,
        `PUT ${BASE}/uploads/{upload}`,
      ],
      ...[`POST ${BASE}/slots/series`, `POST ${BASE}/styles`, `POST ${BASE}/inbox/*`],
    ],
    own: [
      ...[`PATCH ${BASE}/comments/{comment}`, `POST ${BASE}/notifications/*`, `PATCH ${BASE}/notifications`],
      ...[`PATCH ${BASE}/settings`],
    ],
    version: [
      ...[
        `POST ${BASE}/chat/{message}/proposals/{index}`,
        `POST ${BASE}/items/{item}/versions/{version}/fix`,
      ],
    ],
    fresh: [
      `PATCH ${BASE}/brain/rules/{rule}`,
      `PATCH ${BASE}/styles/{style}`,
      `PUT ${BASE}/items/{item}/slides`,
    ],
    asks: [`POST ${BASE}/check`, `POST ${BASE}/cta/check`],
  },
};
