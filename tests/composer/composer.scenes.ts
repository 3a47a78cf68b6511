import { openAgent, write } from '../support/chat.ts';
import { carried, drop, paste } from '../support/composer.ts';
import type { PracticeApp } from '../support/practice-app.ts';
import type { Scene } from '../support/scene.ts';

async function type(app: PracticeApp, text: string, shown: string) {
  await openAgent(app, 'agent-omar');
  await app.page.locator('#input').fill(text);
  await app.page.locator(shown).first().waitFor();
}

export const scenes: Scene[] = [
  {
    name: 'composer-chips-and-queue',
    async prepare(app) {
      app.platform.answer('POST /api/agents/{agent}/runs/{run}/steer', { body: { steered: false } });
      await openAgent(app, 'agent-ben');
      await write(app, 'Count the orders. #slow');
      for (const text of [
        'Then compare them with the same week of last year, shop by shop.',
        'ואחר כך לשלוח לדנה',
      ]) {
        await write(app, text);
        await app.page.locator('.composer-queue-text', { hasText: text }).waitFor();
      }
      await paste(app, [], 'rye\n'.repeat(40));
      await drop(app, [
        { name: 'loaf.png' },
        { name: 'Shop tour.mov', bytes: 30e6 },
        { name: 'hanging-orders.csv' },
      ]);
      await app.page.locator('#input').fill('Use these for the summary');
    },
  },
  { name: 'composer-commands', prepare: (app) => type(app, '/', '.composer-pop-item') },
  { name: 'composer-mentions', prepare: (app) => type(app, 'Ask @a', '.composer-pop-item .sub') },
  {
    name: 'composer-suggestion',
    prepare: (app) => openAgent(app, 'agent-omar'),
    // typed anew each time, because a change of language removes the suggestion
    async atEachSize({ page }) {
      await page.locator('#input').fill('How many or');
      await page.locator('.ghost-rest').waitFor();
    },
  },
  {
    name: 'composer-settings',
    async prepare(app) {
      await app.qv2.composerSetDepth('agent-omar', 'deep');
      await openAgent(app, 'agent-omar');
      await write(app, '/plan');
      await app.page.locator('#composer-settings').click();
    },
  },
  {
    name: 'composer-drop',
    async prepare(app) {
      await openAgent(app, 'agent-omar');
      await app.page.dispatchEvent('#messages', 'dragenter', {
        dataTransfer: await carried(app, [{ name: 'a' }]),
      });
    },
  },
];
