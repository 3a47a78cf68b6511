// How fast it is to change a permission in a large grid of agents and capabilities and to type into searches of long
// lists, and how many requests a change of access makes.
import { median, type Figure } from '../support/figure.ts';
import { framesAfterClick, framesAfterKey } from '../support/frames.ts';
import { startPracticeApp, type PracticeApp } from '../support/practice-app.ts';
import { openScreen } from '../support/screens.ts';
import { until } from '../support/until.ts';

export async function measure(): Promise<Figure[]> {
  const app = await startPracticeApp();
  try {
    await app.mainView();
    const twoFrames = { atMost: 2 };
    const grid = await cellOfLargeGrid(app);
    return [
      {
        name: 'a click on a cell of 40 agents × 60 capabilities',
        unit: 'frames',
        value: grid.frames,
        mark: twoFrames,
      },
      { name: 'rows built by these clicks', unit: 'rows', value: grid.rowsBuilt, mark: { atMost: 0 } },
      {
        name: 'a letter typed into the search of 300 connectors',
        unit: 'frames',
        value: await letterAmongConnectors(app),
        mark: twoFrames,
      },
      {
        name: 'a letter typed into the search of 200 ad accounts',
        unit: 'frames',
        value: await letterAmongAdAccounts(app),
        mark: twoFrames,
      },
      {
        name: 'a change on “Agent access” with 30 connections',
        unit: 'requests',
        value: await requestsOfChange(app),
        mark: { atMost: 2 },
      },
    ];
  } finally {
    await app.stop();
  }
}

async function cellOfLargeGrid({ page, platform, ...app }: PracticeApp) {
  const agents = Array.from({ length: 40 }, (_, at) => ({ id: `a${at}`, name: `Agent ${at}` }));
  const capabilities = Array.from({ length: 60 }, (_, at) => ({ key: `c${at}`, label_he: `יכולת ${at}` }));
  platform.answer('GET /api/agents/permissions-matrix', { body: { agents, capabilities } });
  await openScreen({ page, ...app }, 'agent_perms');
  await page.locator('[data-row=c4] [data-agent=a2]').waitFor();
  await page.waitForTimeout(1000); // rows outside the visible part have lost their cells
  const built = await page.evaluateHandle(() => {
    const count = { rows: 0 };
    new MutationObserver((changes) => {
      for (const { addedNodes } of changes) count.rows += addedNodes.length;
    }).observe(document.querySelector('.perm-grid')!, { childList: true, subtree: true });
    return count;
  });
  const frames = [];
  for (let at = 0; at < 9; at++)
    frames.push(await framesAfterClick(page, `[data-row=c${at % 5}] [data-agent=a${at % 3}]`));
  return { frames: median(frames), rowsBuilt: (await built.jsonValue()).rows };
}

async function openTab(app: PracticeApp, tab: string) {
  const box = await openScreen(app, 'channels');
  await box.locator(`[data-tab=${tab}]`).click();
  return box;
}

async function typing(app: PracticeApp) {
  const [hiding, showing]: [number[], number[]] = [[], []];
  for (const letter of 'zxqjzxqjz') {
    hiding.push(await framesAfterKey(app.page, letter));
    showing.push(await framesAfterKey(app.page, 'Backspace'));
  }
  return Math.max(median(hiding), median(showing));
}

async function letterAmongConnectors(app: PracticeApp) {
  (await app.platform.area('connections')).addManyConnectors();
  const box = await openTab(app, 'connectors');
  await box.locator('[data-provider=connector-299]').waitFor({ state: 'attached' });
  await box.getByRole('searchbox').focus();
  return typing(app);
}

async function letterAmongAdAccounts(app: PracticeApp) {
  app.platform.addAccount('facebook', 'Dana');
  const box = await openTab(app, 'facebook');
  await box.getByRole('button', { name: 'New connection' }).click();
  const dialog = app.page.locator('dialog[open]');
  await dialog.locator('.conn-accounts label').last().waitFor({ state: 'attached' });
  await dialog.getByRole('searchbox').focus();
  const frames = await typing(app);
  await app.page.keyboard.press('Escape');
  return frames;
}

async function requestsOfChange(app: PracticeApp) {
  const { platform } = app;
  for (let n = 0; n < 24; n++) platform.addAccount('calendar', `Calendar ${n}`);
  const box = await openTab(app, 'sharing');
  const chip = box.locator('[data-connection=connection-calendar]').getByRole('button', { name: 'Iris' });
  await chip.waitFor();
  await app.page.waitForTimeout(500);
  const before = platform.requests('* /api/{rest*}').length;
  await chip.click();
  await until('the change', async () => (await chip.getAttribute('aria-pressed')) === 'true');
  await app.page.waitForTimeout(300);
  const since = platform.requests('* /api/{rest*}').slice(before);
  return since.filter(({ path }) => path.startsWith('/api/connections/')).length;
}
