// How soon a long "Waiting for you" list appears, and what an update without news costs.
import { startPracticePlatform } from '../../practice-platform/index.ts';
import { median, type Figure } from '../support/figure.ts';
import { framesAfterClick } from '../support/frames.ts';
import { startPracticeApp, type PracticeApp } from '../support/practice-app.ts';
import { beats, openList, quickBeats } from '../support/waiting.ts';

export async function measure(): Promise<Figure[]> {
  const platform = await startPracticePlatform();
  for (let index = 1; index <= 20; index++) {
    const asker = { agentId: 'agent-ben', conversationId: `conversation-${index}` };
    platform.addWaiting({ ...asker, type: 'approval', text: `Pay bill ${index} — It is due on Friday.` });
    platform.addWaiting({
      ...asker,
      type: 'question',
      text: `Order ${index}?`,
      more: { choices: ['Yes', 'No'] },
    });
    platform.addWaiting({
      ...asker,
      type: 'access',
      text: `Service ${index}`,
      more: { reason: 'To read it.' },
    });
  }
  const app = await startPracticeApp({ platform, env: quickBeats });
  try {
    await app.page.locator('#messages .start').waitFor();
    await app.page.locator('#waiting-count', { hasText: '60' }).waitFor();
    const openings = [];
    for (let round = 0; round < 11; round++) openings.push(await framesUntilPainted(app));
    return [
      {
        name: 'click until the waiting list’s frame is painted, 60 rows',
        unit: 'frames',
        value: median(openings),
        mark: { atMost: 2 },
      },
      {
        name: 'changes to 60 waiting rows by five beats without news',
        unit: 'changes',
        value: await changesByBeats(app),
        mark: { atMost: 0 },
      },
    ];
  } finally {
    await app.stop();
    await platform.stop();
  }
}

/** From the click to the end of the first frame that shows the panel. */
async function framesUntilPainted({ page }: PracticeApp) {
  const frames = await framesAfterClick(page, '#btn-waiting');
  await page.locator('.waiting-item').nth(59).waitFor({ state: 'attached' });
  await page.locator('#btn-workspace-back').click();
  return frames;
}

async function changesByBeats(app: PracticeApp) {
  await openList(app);
  await app.page.locator('.waiting-item').nth(59).waitFor({ state: 'attached' });
  const seen = await app.page.locator('.waiting-list').evaluateHandle((list) => {
    const seen = { changes: 0 };
    const everything = { subtree: true, childList: true, characterData: true, attributes: true };
    new MutationObserver((changes) => (seen.changes += changes.length)).observe(list, everything);
    return seen;
  });
  await beats(app, 5);
  return seen.evaluate(({ changes }) => changes);
}
