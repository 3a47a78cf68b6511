import { bannerAddress, controlSession, openLauncher, videoEvents } from '../support/notices.ts';
import type { PracticeApp } from '../support/practice-app.ts';
import { sampleCards } from '../support/sample-cards.ts';
import type { Scene } from '../support/scene.ts';
import { until } from '../support/until.ts';

const goal = 'Enter this week’s flour orders into the supplier’s form and send it before noon';

export const scenes: Scene[] = [
  noticeScene('session', ({ platform }) => platform.expireSession()),
  noticeScene('device', forgetDevice),
  noticeScene('approval', (app) => {
    for (const card of [sampleCards.edit, sampleCards.command])
      app.showCard({ ...card, agent_id: 'agent-ben' });
  }),
  noticeScene('control', (app) => {
    const sessions = [controlSession({ mode: 'computer', agent_name: 'Ben', goal })];
    app.tellWindow('control:state', { reason: 'session_started', sessions });
  }),
  {
    name: 'mode-pill',
    prepare: ({ qv2 }) => qv2.permissionsSetMode('bypass', { hours: 8 }),
    async atEachSize({ page }) {
      await page.keyboard.press('Escape');
      await page.locator('#btn-mode').click();
      await page.locator('.mode-row[data-mode=bypass]').click();
    },
  },
  { name: 'diagnostics', prepare: openDiagnostics },
  {
    name: 'diagnostics-problems',
    async prepare(app) {
      for (const message of [
        'Cannot read properties of undefined (reading "title")',
        'The list was not painted',
      ])
        await app.qv2.reportError({ message, stack: `Error: ${message}\n    at paint (start.js:120)` });
      await forgetDevice(app);
      await app.page.locator('#notice-bar button').waitFor();
      await openDiagnostics(app);
    },
  },
  {
    name: 'video-tab',
    async prepare(app) {
      const video = videoEvents(app);
      video.finish('first', 'The loaf that rises', ['16:9', '1:1']);
      video.progress('second', 'מבצעי סוף השבוע', 'rendering', 0.62);
      await app.page.waitForFunction(() => document.querySelector('video')?.readyState === 4);
    },
  },
  { name: 'launcher', prepare: openLauncher, window: (app) => app.pageOf('launcher') },
  {
    name: 'launcher-failed',
    window: (app) => app.pageOf('launcher'),
    async prepare(app) {
      const launcher = await openLauncher(app);
      app.platform.answer('POST /api/agents/{agent}/chat/start', { status: 503 });
      await launcher.locator('#launcher-text').fill('How many loaves were ordered for Friday?');
      await launcher.keyboard.press('Enter');
      await launcher.locator('#launcher-status.bad').waitFor();
    },
  },
  { name: 'control-banner', prepare: openLauncher, window: bannerInSmallWindow },
];

function noticeScene(name: string, bring: (app: PracticeApp) => unknown): Scene {
  return {
    name: `notice-${name}`,
    async prepare(app) {
      await app.page.locator('#messages :is(.msg, .start)').first().waitFor();
      await bring(app);
      await app.page.locator('#notice-bar button').waitFor();
    },
  };
}

async function forgetDevice({ platform, qv2 }: PracticeApp) {
  await until('the device to be registered', async () => (await qv2.appInfo()).device_id);
  platform.forgetDevice();
}

async function openDiagnostics({ tellWindow, page }: PracticeApp) {
  tellWindow('open-diagnostics', {});
  await page.locator('.diagnostics').waitFor();
}

/**
 * Shows in the launcher's window the banner that the owner sees while an agent controls the computer. The banner's
 * address contains its texts, so each language has an address of its own.
 */
async function bannerInSmallWindow({ pageOf }: PracticeApp) {
  const addresses: Record<string, string> = {
    en: bannerAddress({ lang: 'en', agent: 'Ben', goal, stop: 'Stop now' }),
    he: bannerAddress({
      lang: 'he',
      text: 'המחשב הזה נשלט עכשיו בידי Ben',
      goal: 'הזנת הזמנות הקמח',
      stop: 'עצירה',
    }),
  };
  const page = await pageOf('launcher');
  await page.addInitScript((all) => {
    addEventListener('storage', ({ newValue }) => {
      const address = all[newValue ?? ''];
      if (address && address !== location.href) location.href = address;
    });
  }, addresses);
  await page.goto(addresses['en']!);
  await page.setViewportSize({ width: 520, height: 44 });
  return page;
}
