import { existsSync } from 'node:fs';
import { basename } from 'node:path';
import { expect, test } from 'vitest';
import { documentNames, documentPath } from '../../practice-platform/documents/index.ts';
import { sharedApp, type Journey } from '../support/journey.ts';
import { documentLinks, documentRead, follow, followToDocument, offerLinks } from './preview.ts';

async function openWithDocuments() {
  const app = await sharedApp();
  await offerLinks(app, documentLinks(documentNames));
  return app;
}

/** The texts of all parts of the shown document that match the selector, also of those scrolled out of sight. */
const drawn = ({ page }: Journey, selector: string) =>
  expect.poll(() => page.locator(`.doc-view ${selector}`).allTextContents());

const directionOf = ({ page }: Journey, selector: string, hasText: string) =>
  page.locator(`.doc-view ${selector}`, { hasText }).evaluate((node) => getComputedStyle(node).direction);

test('documents are drawn as paper, each text in its own direction', async () => {
  const app = await openWithDocuments();
  await followToDocument(app, 'Weekly report.docx');
  await app.text('.preview-address').toBe('Weekly report.docx');
  await drawn(app, ':is(h1, h2, b, i)').toEqual([
    'The week at the bakery',
    'best week since March',
    'the order page',
    'What sold',
  ]);
  await drawn(app, 'tr:last-child td').toEqual(['Rye & caraway', '148', '3,850']);
  await expect
    .poll(() => app.page.locator('.doc-paper img').evaluate((img: HTMLImageElement) => img.naturalWidth))
    .toBe(560);

  await followToDocument(app, 'הצעת מחיר.docx');
  await expect.poll(() => directionOf(app, 'h1', 'הצעת מחיר')).toBe('rtl');
  await expect.poll(() => directionOf(app, 'table', 'מוצר')).toBe('rtl');
  await expect.poll(() => directionOf(app, 'p', 'English')).toBe('ltr');

  await followToDocument(app, 'Orders.xlsx');
  await drawn(app, 'h3').toEqual(['Sales', 'מחירים', 'Orders']);
  await drawn(app, '.doc-sheet:last-child tr').toHaveLength(300);
  await drawn(app, '.doc-sheet:last-child tr:nth-child(2) td:nth-child(2)').toEqual(['1/1/2026']);
  await drawn(app, '.doc-sheet:last-child > p').toEqual([expect.stringContaining('first 300 of 501 rows')]);
  const lastCell = app.page.locator('.doc-sheet:last-child td').last();
  await app.page.locator('.doc-sheet').last().scrollIntoViewIfNeeded();
  const isLaidOut = () => lastCell.evaluate((cell) => cell.checkVisibility({ contentVisibilityAuto: true }));
  expect(await isLaidOut()).toBe(false);
  await lastCell.scrollIntoViewIfNeeded();
  await expect.poll(isLaidOut).toBe(true);
  await followToDocument(app, 'Spring plan.pptx');
  await drawn(app, '.doc-slide h1').toHaveLength(12);
  await followToDocument(app, 'Customers.csv');
  await drawn(app, 'td:last-child').toEqual(['Rye, sliced', 'Says "thanks"']);
  await followToDocument(app, 'Opening hours.txt');
  await drawn(app, 'p').toHaveLength(3);
  await followToDocument(app, 'Recipe.md');
  await drawn(app, ':is(.md-h1, b)').toEqual(['Challah', 'two']);
});

test('a document is read once, again after a failure, and again when the owner reloads', async () => {
  const app = await openWithDocuments();
  const route = `GET ${documentPath('Customers.csv')}`;
  app.platform.answer(route, { status: 503 });
  await followToDocument(app, 'Customers.csv');
  await drawn(app, '.doc-ext').toEqual(['CSV']);
  await app.page.locator('.doc-file button').click();
  await app.text('#notice-bar').toBe('Couldn’t download the file. Try again.');

  app.platform.answer(route, { body: '<img src=x>,b\n1,2,3' });
  await followToDocument(app, 'Customers.csv');
  await drawn(app, 'th').toEqual(['<img src=x>', 'b', '']);

  app.platform.answer(route, { body: 'written anew' });
  await followToDocument(app, 'Customers.csv');
  await drawn(app, 'th').toHaveLength(3);
  await app.page.getByRole('button', { name: 'Reload' }).click();
  await drawn(app, 'th').toEqual(['written anew']);
});

test('a file without a preview shows a card: documents can be opened, other files only shown in their folder', async () => {
  const app = await openWithDocuments();
  for (const [name, ending, why, label] of [
    ['Broken.docx', 'DOCX', 'damaged', 'Open'],
    ['Photos.zip', 'ZIP', 'No preview', 'Show in folder'],
    ['Old letter.doc', 'DOC', 'No preview', 'Open'],
  ] as const) {
    await followToDocument(app, name);
    await drawn(app, '.doc-file > *').toEqual([ending, name, expect.stringContaining(why), label]);
  }
  await app.page.locator('.doc-file button').click();
  await expect.poll(() => app.computer.opened().map((path) => basename(path))).toEqual(['Old letter.doc']);
  expect(existsSync(app.computer.opened()[0]!)).toBe(true);
});

test('a small file that unpacks without end doesn’t block the window', async () => {
  const app = await openWithDocuments();
  await follow(app, 'Endless.pptx');
  await app.qv2.appInfo();
  await documentRead(app);
  await drawn(app, '.doc-ext').toEqual(['PPTX']);
  await followToDocument(app, 'Endless.docx');
  await drawn(app, '.doc-ext').toEqual(['DOCX']);
  await followToDocument(app, 'Same picture.docx');
  await drawn(app, 'img').toHaveLength(6);
});
