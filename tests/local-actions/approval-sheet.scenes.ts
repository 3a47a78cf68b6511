import type { Page } from 'playwright-core';
import type { ApprovalView } from '../../app/src/shared/records/approval.ts';
import type { PracticeApp } from '../support/practice-app.ts';
import { longLetter, sampleCards } from '../support/sample-cards.ts';
import type { Scene } from '../support/scene.ts';

export const scenes: Scene[] = [
  cardScene('long-text', ({ platform }) => {
    const from = { agent_name: 'Maya' };
    platform.queueAction({ ...from, kind: 'clipboard_write', payload: { text: longLetter } });
  }),
  ...Object.entries(sampleCards).map(([name, card]) => cardScene(name, (app) => showInCorner(app, card))),
  cardScene(
    'choices',
    (app) => [sampleCards.edit, sampleCards.command].forEach((card) => showInCorner(app, card)),
    (sheet) => sheet.locator('.ask-more').click(),
  ),
];

/**
 * Without an agent's id an approval card belongs to no conversation, so it shows in a window in the corner of the
 * screen.
 */
function showInCorner(app: PracticeApp, card: ApprovalView) {
  app.showCard({ ...card, agent_id: '' });
}

/** The corner window with a card whose buttons may be pressed. */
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
