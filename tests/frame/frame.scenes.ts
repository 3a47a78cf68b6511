import { offerTestScreens } from '../support/test-screens.ts';
import { withTestCanvas } from '../support/canvas.ts';
import { openAgent } from '../support/chat.ts';
import { openBoth, openSidePane } from '../support/frame.ts';
import type { PracticeApp } from '../support/practice-app.ts';
import type { Scene } from '../support/scene.ts';

async function openScreen(app: PracticeApp, link: string, shown: string) {
  await offerTestScreens(app);
  await app.page.locator(link).click();
  await app.page.locator(shown).first().waitFor();
}

async function openTeam(app: PracticeApp) {
  await openAgent(app, 'agent-omar');
  await app.page.locator('#btn-team-live').click();
}

const feedCame = ({ page }: PracticeApp) => page.locator('.team-feed-item').first().waitFor();

export const scenes: Scene[] = [
  {
    name: 'frame-side-pane',
    async prepare(app) {
      await openAgent(app, 'agent-omar');
      await openSidePane(app);
    },
  },
  {
    name: 'frame-folded-sidebar',
    async prepare(app) {
      await openScreen(app, '#btn-social', '#messages .msg');
      await app.page.locator('#btn-side-fold').click();
    },
  },
  { name: 'frame-split-view', prepare: openBoth },
  {
    name: 'frame-screen-and-side-pane',
    async prepare(app) {
      await openScreen(app, '#btn-social', '#messages .msg');
      await openSidePane(app);
    },
  },
  {
    name: 'frame-screen-failed',
    prepare: (app) => openScreen(app, '#btn-brain', '.fail-note'),
    // a change of language loads the screen again, which has to fail again
    async atEachSize({ page }) {
      await page.evaluate(`screens.offer('brain', () => Promise.reject(new Error('It did not load')))`);
      await page.locator('#btn-brain').click();
      await page.locator('#embed-host .fail-note').waitFor();
    },
  },
  // the team canvas is a page of its own, which pictures of the window lack, so its place is empty
  { name: 'frame-team-dock', env: withTestCanvas(), prepare: openTeam, atEachSize: feedCame },
  {
    name: 'frame-team-dock-with-conversations',
    env: withTestCanvas(),
    async prepare(app) {
      await openTeam(app);
      await app.page.locator('#btn-conversations').click();
    },
    atEachSize: feedCame,
  },
];
