import { answered, openAgent, write } from '../support/chat.ts';
import type { PracticeApp } from '../support/practice-app.ts';
import type { Scene } from '../support/scene.ts';

/** Sends a message and waits for the reply. `chip` is the number of the button below the reply to press then. */
const afterReply = (message: string, chip?: number) => async (app: PracticeApp) => {
  await openAgent(app, 'agent-ben');
  await write(app, message);
  await answered(app);
  await app.page.locator('.turn-chip').first().waitFor();
  await app.page.waitForFunction(() => !document.querySelector('media-frame:empty'));
  if (chip !== undefined) await app.page.locator('.turn-chip').nth(chip).click();
};

export const scenes: Scene[] = [
  { name: 'made-reply', prepare: afterReply('How was the week? #files') },
  { name: 'made-not-shown', prepare: afterReply('#badfiles', 0) },
  { name: 'made-pages', prepare: afterReply('#files', 1) },
  { name: 'made-log', prepare: afterReply('#files', 2) },
  {
    name: 'made-gallery',
    async prepare(app) {
      await afterReply('#files')(app);
      await app.page.locator('#btn-artifacts').click();
      await app.page.locator('.art-preview').first().waitFor();
    },
  },
];
