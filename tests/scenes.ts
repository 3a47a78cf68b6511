import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { answered, openAgent, write } from './support/chat.ts';
import { chooserOf, openChooser } from './support/chooser.ts';
import type { PracticeApp } from './support/practice-app.ts';
import { everyKindOfText, openWritten } from './support/written-conversation.ts';
import { longLetter, sampleCards } from './support/sample-cards.ts';

/** A view of the app for `npm run pictures`. It begins in the practice owner's main view, or signed out. */
export interface Scene {
  name: string;
  signedOut?: boolean;
  /** Brings the view on screen. */
  prepare(app: PracticeApp): Promise<unknown>;
  /** For a view in another window than the main one; it is pictured at its own size. */
  window?(app: PracticeApp): Promise<Page>;
}

export const scenes: Scene[] = [
  { name: 'sign-in', signedOut: true, prepare: ({ page }) => page.locator('#auth-card').waitFor() },
  { name: 'main-view', prepare: ({ mainView }) => mainView() },
  {
    name: 'conversation-at-rest',
    async prepare(app) {
      await openAgent(app, 'agent-omar');
      await write(app, 'Sum up the week for me. #plan');
      await answered(app);
    },
  },
  {
    name: 'reply-under-way',
    async prepare(app) {
      await openAgent(app, 'agent-omar');
      await write(app, 'How did the last weeks go? #backlog 100');
      await app.page.locator('.msg.pending', { hasText: 'That is the whole report.' }).waitFor();
    },
  },
  {
    name: 'conversation-list',
    async prepare(app) {
      await openAgent(app, 'agent-omar');
      await app.page.locator('#btn-conversations').click();
    },
  },
  { name: 'transcript-text', prepare: (app) => openWritten(app, everyKindOfText) },
  { name: 'businesses', prepare: ({ page }) => page.locator('#business-switcher > button').click() },
  { name: 'settings', prepare: ({ page }) => page.locator('#btn-settings').click() },
  chooserScene('folder'),
  chooserScene('save'),
  chooserScene('save', 'replace'),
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

/** The app's own chooser in a home with a few things in it. */
function chooserScene(kind: 'folder' | 'save', question?: 'replace'): Scene {
  return {
    name: `chooser-${question ?? kind}`,
    window: chooserOf,
    async prepare(app) {
      const { home } = app.computer;
      for (const name of ['Documents', 'Downloads', 'Pictures', 'Invoices 2026', 'הצעות מחיר'])
        mkdirSync(join(home, name));
      for (const name of ['Price list.pdf', 'דוח רבעוני.xlsx']) writeFileSync(join(home, name), '');
      void openChooser(
        app,
        kind === 'save' ? { kind, suggestedPath: join(home, 'Price list.pdf') } : { kind },
      );
      const page = await chooserOf(app);
      if (kind === 'folder') await page.keyboard.press('i');
      if (question) await page.locator('#confirm').click();
    },
  };
}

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
