import type { Scene } from '../support/scene.ts';
import { openScreen, openTab } from '../support/screens.ts';

const none = async () => {};

export const scenes: Scene[] = [
  {
    name: 'plan-payment-failed',
    prepare: async ({ platform }) => platform.setPlan({ attention: true }),
    async atEachSize(app) {
      const box = await openScreen(app, 'plan');
      await box.locator('.plan-attention').waitFor();
    },
  },
  {
    name: 'plan-history',
    prepare: none,
    async atEachSize(app) {
      const box = await openScreen(app, 'plan');
      await openTab(app, 'history');
      await box.locator('.plan-history').waitFor();
    },
  },
  {
    name: 'upgrade-compared',
    prepare: none,
    async atEachSize(app) {
      const box = await openScreen(app, 'upgrade');
      await box.locator('.segmented button').last().click();
      await box.locator('.upgrade-card summary').first().click();
      await box.locator('.upgrade-matrix').first().scrollIntoViewIfNeeded();
    },
  },
  {
    name: 'upgrade-finder',
    prepare: none,
    async atEachSize(app) {
      await openScreen(app, 'upgrade');
      await openTab(app, 'calc');
    },
  },
  {
    name: 'profile-two-step',
    prepare: none,
    async atEachSize(app) {
      const box = await openScreen(app, 'profile');
      await openTab(app, 'security');
      await box.locator('.ns-loaded section .primary').first().click();
      await box.locator('.acc-profile-qr').scrollIntoViewIfNeeded();
    },
  },
  {
    name: 'profile-email',
    prepare: none,
    async atEachSize(app) {
      const box = await openScreen(app, 'profile');
      await openTab(app, 'email');
      await box.locator('.profile-sender input').first().waitFor();
    },
  },
  {
    name: 'systems-shared',
    prepare: none,
    async atEachSize(app) {
      const box = await openScreen(app, 'systems');
      await box.locator('[data-system=app-orders] .panel-row-actions button').last().click();
      await app.page.locator('.share-person').first().waitFor();
    },
  },
];
