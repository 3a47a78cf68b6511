import { expect, test } from 'vitest';
import { gate } from '../support/gate.ts';
import { sharedApp, type Journey } from '../support/journey.ts';
import { becomeSecondOwner } from '../support/screens.ts';
import { switchTo } from '../support/sidebar.ts';
import { chooseTab } from './team-panels.ts';
import { openPanel } from '../support/work-panels.ts';

const panels = [
  ['btn-tasks', 'GET /api/agents/tasks/upcoming', '.panel-row'],
  ['btn-screens', 'GET /api/agent-screens', '.panel-row'],
  ['btn-hierarchy', 'GET /api/agents/{agent}/team', '.org-node'],
  ['btn-mailbox', 'GET /api/agents/mailbox', '.mail-row'],
] as const;

/** Notes everything that appears in the workspace from now on, however briefly. */
const watchWorkspace = ({ page }: Journey) =>
  page.evaluateHandle(() => {
    const seen = new Set<string>();
    const workspace = document.querySelector('#workspace')!;
    const watcher = new MutationObserver(() => seen.add(workspace.textContent));
    watcher.observe(workspace, { subtree: true, childList: true, characterData: true });
    return seen;
  });

test.each([
  ['business', (app: Journey) => switchTo(app, 'Levi Garden Design'), 'Ruth'],
  ['account', becomeSecondOwner, 'Lena'],
])(
  'after a change of %s, no panel shows data of the previous one, not even from a late answer',
  async (_, change, lead) => {
    const app = await sharedApp();
    const { page } = app;
    await openPanel(app, 'btn-tasks');
    await chooseTab(app, 'Upcoming');
    const lateAnswers = [];
    // gives Maya's business a screen with a unique title, since the screens of all practice businesses have the same
    // titles
    const ownScreens = { body: { screens: [{ id: 'ovens', title: 'Maya’s ovens' }] } };
    app.platform.answer('GET /api/agent-screens', { ...ownScreens, times: 1 });
    for (const [panel, route, row] of panels) {
      const body = await openPanel(app, panel);
      await body.locator(row).first().waitFor();
      const before = app.platform.requests(route).length;
      const { opened, open } = gate();
      app.platform.answer(route, { ...(panel === 'btn-screens' && ownScreens), until: opened, times: 1 });
      lateAnswers.push(open);
      await page.locator('#btn-workspace-refresh').click();
      await expect.poll(() => app.platform.requests(route).length).toBeGreaterThan(before);
    }

    await change(app);
    await app.text('#agent-list').toContain(lead);
    await expect.poll(() => page.locator('#workspace').isVisible()).toBe(false);
    const seen = await watchWorkspace(app);
    for (const [at, [panel]] of panels.entries()) {
      const body = await openPanel(app, panel);
      lateAnswers[at]!();
      await body.locator('.panel-read-content').waitFor();
    }
    const texts = (await seen.evaluate((all) => [...all])).join();
    expect(texts).toContain(lead);
    expect(texts.match(/Maya|Ben|Leo|נועה|harvest/g)).toBeNull();
    await expect.poll(() => page.locator('#btn-mail-entry .waiting-count').count()).toBe(0);
  },
);
