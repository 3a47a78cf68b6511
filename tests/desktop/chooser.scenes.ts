import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { chooserOf, openChooser } from '../support/chooser.ts';
import type { Scene } from '../support/scene.ts';

export const scenes: Scene[] = [
  chooserScene('folder'),
  chooserScene('save'),
  chooserScene('save', 'replace'),
];

/** The app's own file chooser, in a home folder with a few files. */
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
