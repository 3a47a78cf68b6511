import type { DocumentName } from '../../practice-platform/documents/index.ts';
import type { Scene } from '../support/scene.ts';
import { onPlatform, pageAt } from './linked-pages.ts';
import { documentLinks, follow, followToDocument, offerLinks } from './preview.ts';

const documents: Record<string, DocumentName> = {
  'paper-text': 'Weekly report.docx',
  'paper-hebrew': 'הצעת מחיר.docx',
  'paper-table': 'Orders.xlsx',
  'paper-slides': 'Spring plan.pptx',
  'paper-markdown': 'Recipe.md',
  'file-card': 'Photos.zip',
};

export const scenes: Scene[] = [
  ...Object.entries(documents).map(([scene, name]): Scene => ({
    name: `preview-${scene}`,
    async prepare(app) {
      await offerLinks(app, documentLinks(Object.values(documents)));
      await followToDocument(app, name);
    },
  })),
  {
    name: 'preview-page',
    async prepare(app) {
      await offerLinks(app, { 'The shop': onPlatform(app, 'hello') });
      await follow(app, 'The shop');
      await app.page.locator('.preview-loading').waitFor({ state: 'hidden' });
    },
    // a screenshot of the window lacks the linked page that lies over it, so this shows a picture of that page there
    async atEachSize(app) {
      const viewport = app.page.locator('.preview-view');
      const placed = await pageAt(app, onPlatform(app, 'hello'));
      const { width, height } = (await viewport.boundingBox())!;
      await placed.setViewportSize({ width, height });
      const picture = `url(data:image/png;base64,${(await placed.screenshot()).toString('base64')})`;
      await viewport.evaluate(({ style }, picture) => (style.backgroundImage = picture), picture);
    },
  },
  {
    name: 'preview-failure',
    async prepare(app) {
      app.platform.answer('GET /practice/pages/hello', { cut: true });
      await offerLinks(app, { 'The shop': onPlatform(app, 'hello') });
      await follow(app, 'The shop');
      await app.page.locator('.preview-note').waitFor();
    },
  },
  {
    name: 'preview-loading',
    async prepare(app) {
      await offerLinks(app, { 'The report': '/api/agents/files/stalled.docx' });
      await follow(app, 'The report');
    },
  },
];
