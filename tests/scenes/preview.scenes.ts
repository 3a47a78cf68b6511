import type { DocumentName } from '../../practice-platform/documents/index.ts';
import { documentLinks, follow, followToDocument, offerLinks } from '../support/preview.ts';
import type { Scene } from './scene.ts';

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
    name: 'preview-loading',
    async prepare(app) {
      await offerLinks(app, { 'The report': '/api/agents/files/stalled.docx' });
      await follow(app, 'The report');
    },
  },
];
