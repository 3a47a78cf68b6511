// Work in the studios for pictures, voices, avatars and videos that somebody else changes meanwhile.
import { openScreen, openTab, press } from '../../support/screens.ts';
import { nowAnswers, type Area } from './area.ts';

const VIDEO = '/api/video-studio';
const VOICE = '/api/voice-studio';
const AVATARS = '/api/avatars';
const READY = 'Bring people to the shop before the holidays';
const QUOTE = { charge_usd: 2.4, charge_cents: 240, duration: 10, model: 'Seedance', resolution: '720p' };

export const studios: Area = {
  places: [
    {
      name: 'a video that costs more by now',
      sends: `POST ${VIDEO}/generate`,
      async open(app) {
        await openScreen(app, 'video');
        await app.page.getByRole('textbox', { name: 'Prompt' }).fill('A loaf is cut, close-up');
        await app.text('.vd-form button.primary').toContain('$');
      },
      change: async ({ platform }) =>
        void platform.answer(`POST ${VIDEO}/quote`, { body: { quote: { ...QUOTE, segments: 1 } } }),
      press: ({ page }) => page.locator('.vd-form button.primary').click(),
    },
    {
      name: 'the videos of a campaign, which cost more by now',
      sends: `POST ${VIDEO}/generate`,
      async open(app) {
        (await app.platform.area('video')).makeAdmin(true);
        await openScreen(app, 'video');
        await openTab(app, 'campaign');
        await press(app, 'History');
        await app.page.locator('.vd-campaign').getByRole('button', { name: READY }).click();
        const open = app.page
          .locator('.vd-concept')
          .filter({ has: app.page.getByRole('button', { name: 'Approve' }) });
        await open.first().getByRole('button', { name: 'Approve' }).click();
        await app.page.getByRole('button', { name: 'Generate all (1 videos)' }).waitFor();
      },
      change: (app) =>
        nowAnswers(app, `${VIDEO}/campaign/campaign-ready`, (campaign) => (campaign.per_video_usd += 2)),
      press: (app) => app.page.getByRole('button', { name: 'Generate all (1 videos)' }).click(),
    },
    {
      name: 'a spoken text that costs more by now',
      sends: `POST ${VOICE}/speech`,
      async open(app) {
        await openScreen(app, 'voice');
        await app.page.getByRole('textbox', { name: /^Script/ }).fill('Good morning.');
        await app.text('.vo-footer').toContain('Price in credits: 1');
      },
      change: async ({ platform }) =>
        void platform.answer(`POST ${VOICE}/quote`, { body: { credits: '12' } }),
      press: (app) => press(app, 'Create speech'),
    },
  ],
  apart: {
    new: [
      ...[
        `POST ${AVATARS}`,
        `POST ${AVATARS}/image`,
        `POST ${AVATARS}/{avatar}/duplicate`,
        `POST ${VOICE}/voices`,
      ],
      ...[`POST ${VIDEO}/upload-ref`, `POST ${VIDEO}/campaign/*`, 'POST /api/video-generation/waitlist'],
      ...['POST /api/ideas/*', 'POST /api/generate/start-job'],
    ],
    own: [
      ...[`POST ${AVATARS}/connection`, `POST ${AVATARS}/{avatar}/pause`, `POST ${AVATARS}/{avatar}/voice`],
      ...[`POST ${AVATARS}/{avatar}/activity/{item}/resolve`, `POST ${VIDEO}/fal-key`],
      ...[`POST ${VIDEO}/bfl-key`, `POST ${VIDEO}/ref-media`],
      ...[`POST ${VIDEO}/jobs/{job}/tiktok-publish`, 'POST /api/generate/job/{job}/cancel'],
    ],
    version: [
      ...[
        `PUT ${AVATARS}/{avatar}`,
        `POST ${AVATARS}/{avatar}/publish`,
        `POST ${AVATARS}/{avatar}/landing-page`,
      ],
      `PUT ${AVATARS}/{avatar}/operations/{conversation}`,
    ],
    fresh: [`POST ${VIDEO}/long-generate`],
    asks: [
      'POST /api/voice/*',
      ...[`POST ${AVATARS}/minutes/checkout`, `POST ${AVATARS}/minutes/portal`, `POST ${AVATARS}/readiness`],
      ...[
        `POST ${VIDEO}/quote`,
        `POST ${VIDEO}/credits/checkout`,
        `POST ${VOICE}/quote`,
        `POST ${VOICE}/direction`,
      ],
    ],
  },
};
