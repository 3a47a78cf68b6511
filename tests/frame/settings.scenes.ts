import type { PracticeApp } from '../support/practice-app.ts';
import { installStandIns, practiceServers } from '../support/practice-programs.ts';
import type { Scene } from '../support/scene.ts';
import { openSection } from '../support/settings.ts';

const sections = [
  'account',
  'billing',
  'usage',
  'appearance',
  'notifications',
  'agents',
  'connections',
  'privacy',
  'desktop',
] as const;

/** Sets fixed dates, which would otherwise differ from day to day in the pictures. */
function fixDates({ platform }: PracticeApp) {
  platform.setPlan({ renews: '2027-01-15T12:00:00' });
  const exports = [{ status: 'ready', expires_at: '2027-01-08T12:00:00' }];
  platform.answer('GET /api/auth/data-export', { body: { exports } });
}

async function addPrograms({ computer, qv2 }: PracticeApp) {
  installStandIns(computer.programs).signOutProgram('codex');
  computer.changeSettings({ local_mcp_custom: practiceServers(computer.home) });
  await qv2.localAiAdd({ name: 'Translator', command: 'translate --to he' });
}

async function openInvitation({ page }: PracticeApp, shown: string) {
  await page.locator('#btn-invite').click();
  await page.locator(`.invite-dialog ${shown}`).waitFor();
}

export const scenes: Scene[] = [
  ...sections.map((section) => ({
    name: `settings-${section}`,
    async prepare(app: PracticeApp) {
      fixDates(app);
      app.platform.setTelegramChat(true);
      if (section === 'connections') await addPrograms(app);
      await openSection(app, section);
    },
  })),
  {
    name: 'settings-search',
    async prepare(app) {
      await openSection(app, 'account');
      await app.page.locator('#settings-search').fill('email');
    },
  },
  {
    name: 'settings-waiting',
    async prepare({ page, platform }) {
      platform.answer('GET /api/auth/usage', { never: true });
      await page.locator('#btn-settings').click();
      await page.locator('[data-section=usage]').click();
    },
  },
  {
    name: 'settings-unread',
    async prepare(app) {
      app.platform.goAway();
      await openSection(app, 'agents');
      await app.page.locator('[data-capability=checkpoints] input').click();
    },
  },
  {
    name: 'plan-card',
    async prepare(app) {
      await app.page.locator('#plan-card').waitFor();
    },
  },
  {
    name: 'plan-card-low',
    async prepare({ page, platform }) {
      platform.setPlan({ balance: 240, attention: true });
      await page.evaluate(() => location.reload());
      await page.locator('#plan-card.low').waitFor();
    },
  },
  { name: 'invitation', prepare: (app) => openInvitation(app, '.invite-figures:not(:empty)') },
  {
    name: 'invitation-failed',
    prepare(app) {
      app.platform.answer('GET /api/referral/my-code', { status: 503 });
      return openInvitation(app, '.failure');
    },
  },
];
