import type { Page } from 'playwright-core';
import type { PracticeApp } from '../support/practice-app.ts';
import { longLetter, sampleCards } from '../support/sample-cards.ts';
import type { Scene } from './scene.ts';

export const scenes: Scene[] = [
  cardScene('long-text', ({ platform }) => {
    const from = { agent_id: 'agent-maya', agent_name: 'Maya' };
    platform.queueAction({ ...from, kind: 'clipboard_write', payload: { text: longLetter } });
  }),
  ...Object.entries(sampleCards).map(([name, card]) => cardScene(name, (app) => app.showCard(card))),
  cardScene(
    'choices',
    (app) => [sampleCards.edit, sampleCards.command].forEach(app.showCard),
    (sheet) => sheet.locator('.ask-more').click(),
  ),
];

/** The corner window with an armed card. */
function cardScene(name: string, ask: (app: PracticeApp) => void, then?: (sheet: Page) => unknown): Scene {
  const window = (app: PracticeApp) => app.pageOf('approval-sheet');
  return {
    name: `approval-${name}`,
    window,
    async prepare(app) {
      ask(app);
      const sheet = await window(app);
      await sheet.locator('.ask-allow:enabled').waitFor();
      await then?.(sheet);
    },
  };
}
