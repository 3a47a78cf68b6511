import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { answerWith, card, choose, DIALOG, dropInto, openNotebook, SHEET } from '../support/brain.ts';
import { carried } from '../support/composer.ts';
import { holdNext } from '../support/gate.ts';
import { sharedApp, type Journey } from '../support/journey.ts';
import { becomeSecondOwner, countScrolled, openScreen, openTab, press } from '../support/screens.ts';
import { takeClock } from '../support/sidebar.ts';

const UPLOAD = 'POST /api/kb/notebooks/{notebook}/upload';

const cards = (app: Journey) => app.texts('.brain-card-name');

test('notebooks and folders are made, found, moved and restored, and the second owner sees none of it', async () => {
  const app = await sharedApp();
  const { page, platform } = app;
  await openScreen(app, 'brain');
  await cards(app).toContain('Office');

  await press(app, 'New folder');
  await answerWith(app, 'Summer');
  await cards(app).toContain('Summer');
  await card(app, 'Customer questions').locator('.ns-card').dragTo(card(app, 'Summer').locator('.ns-card'));
  await expect.poll(() => card(app, 'Summer').innerText()).toContain('1 notebook');
  await card(app, 'Office').locator('.ns-card').press('Shift+F10');
  await choose(app, 'Move to folder…');
  await page.locator(DIALOG).getByRole('button', { name: 'Summer' }).press('Enter');
  await cards(app).not.toContain('Office');
  await page.getByPlaceholder('Search notebooks').fill('OFF');
  await cards(app).toEqual(['Office']);

  await card(app, 'Office').locator('.brain-card-more').click();
  await choose(app, 'Rename');
  await answerWith(app, 'Front office');
  await cards(app).toEqual(['Front office']);
  await press(app, 'All notebooks');
  await card(app, 'Summer').locator('.brain-card-more').click();
  await choose(app, 'Move to recycle bin');
  await press(app, 'Move to recycle bin', DIALOG);
  await cards(app).not.toContain('Summer');
  await press(app, 'More');
  await choose(app, 'Recycle bin');
  await page
    .locator(`${SHEET} .panel-row`, { hasText: 'Summer' })
    .getByRole('button', { name: 'Restore' })
    .click();
  await cards(app).toContain('Summer');
  await page.keyboard.press('Escape');
  await card(app, 'Summer').locator('.ns-card').click();
  await cards(app).toEqual(['Front office', 'Customer questions']);

  (await platform.area('brain')).setBin(false);
  await openScreen(app, 'brain');
  // the platform has no recycle bin now, but the app may first show the notebooks as it remembers them, with the bin
  const deletes = page.getByRole('menuitem', { name: 'Delete' });
  await expect
    .poll(async () => {
      await page.keyboard.press('Escape');
      await card(app, 'Recipes').locator('.brain-card-more').click();
      return deletes.count();
    })
    .toBe(1);
  await deletes.click();
  await app.text(`${DIALOG} h2`).toBe('Delete “Recipes”?');
  await press(app, 'Cancel', DIALOG);

  await becomeSecondOwner(app);
  await openScreen(app, 'brain');
  await app.text('#embed-host .empty').toMatch(/^No notebooks yet/);
});

test('a folder dropped on the library becomes notebooks, filed and open to read; the chat gets nothing', async () => {
  const app = await sharedApp();
  const { page, computer } = app;
  const folder = join(computer.home, 'Market');
  for (const name of [
    'Flour prices.txt',
    '.hidden.txt',
    'photo.png',
    'node_modules/readme.md',
    'deep/Stall.md',
  ]) {
    mkdirSync(join(folder, name, '..'), { recursive: true });
    writeFileSync(join(folder, name), `${name} says that the stall opens at nine.`);
  }
  await openScreen(app, 'brain');
  await cards(app).toContain('Office');

  const { x, y } = (await page.locator('.brain-drop').boundingBox())!;
  const browser = await page.context().newCDPSession(page);
  const data = { items: [], files: [folder], dragOperationsMask: 1 };
  for (const type of ['dragEnter', 'dragOver', 'drop'] as const)
    await browser.send('Input.dispatchDragEvent', { type, x: x + 20, y: y + 20, data });
  await app.text(`${DIALOG} h2`).toBe('Upload 2 files?');
  await app.text(DIALOG).toContain('type isn’t supported: 1.');
  await press(app, 'Upload', DIALOG);
  await expect
    .poll(async () => (await page.locator('.brain-progress').allInnerTexts()).toSorted(), { timeout: 30_000 })
    .toEqual([
      expect.stringMatching(/^Flour.*Saved in Suppliers/s),
      expect.stringMatching(/^Stall.*Saved in New/s),
    ]);
  await expect.poll(() => page.locator('#attachments .chip, #drop-overlay:not(.hidden)').count()).toBe(0);
  await page
    .locator('.brain-progress', { hasText: 'Stall.md' })
    .getByRole('button', { name: 'Open' })
    .click();
  await app.text('.brain-notebook-head h2').toBe('Stall');
  await app.text('.ns-md').toContain('opens at nine');
});

test('text and files are pasted in; a file that fails says so in its row, and the next one goes on', async () => {
  const app = await sharedApp();
  const { page, platform } = app;
  await openScreen(app, 'brain');
  await openNotebook(app, 'Office', 'sources');
  const rows = () => expect.poll(() => page.locator('.brain-progress').allInnerTexts(), { timeout: 30_000 });
  const any = expect.anything();

  await press(app, 'Paste text');
  await page.locator(`${DIALOG} textarea`).fill('Plan: A/B\nThe terrace gets new chairs.');
  // the typed text exists nowhere else, so Escape asks before it closes the form, and a failed save keeps the text
  await page.keyboard.press('Escape');
  await press(app, 'Keep editing', 'dialog.confirm-dialog');
  platform.answer(UPLOAD, { status: 500, times: 1 });
  const readOn = holdNext(app, 'GET /api/kb/notebooks/{id}/documents');
  await press(app, 'Save', DIALOG);
  await rows().toEqual([expect.stringContaining('Couldn’t upload')]);
  await press(app, 'Paste text');
  await press(app, 'Save', DIALOG);
  readOn();
  await app.texts('.brain-source-list .name').toContain('Plan_ A_B.txt');
  await page.evaluate(
    (clipboardData) =>
      document.body.dispatchEvent(
        new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }),
      ),
    await carried(app, [{ name: 'pasted.txt', bytes: 9 }]),
  );
  await app.texts('.brain-source-list .name').toContain('pasted.txt');
  await expect.poll(() => page.locator('#attachments .chip').count()).toBe(0);

  platform.answer(UPLOAD, { status: 500, times: 1 });
  await dropInto(app, [{ name: 'a.txt' }, { name: 'b.txt', bytes: 7 }]);
  await press(app, 'Upload', DIALOG);
  await rows().toEqual([
    any,
    any,
    any,
    expect.stringContaining('Couldn’t upload'),
    expect.stringContaining('Added'),
  ]);
});

test('a large recording arrives in pieces, and is not sent twice', async () => {
  const app = await sharedApp();
  const { platform } = app;
  const { ownBrain } = await platform.area('brain');
  await openScreen(app, 'brain');
  await openNotebook(app, 'Office', 'sources');
  const rows = () =>
    expect.poll(() => app.page.locator('.brain-progress').allInnerTexts(), { timeout: 40_000 });

  const MIB = 1024 * 1024;
  const talk = { name: 'talk.mp3', bytes: 17 * MIB };
  await dropInto(app, [talk]);
  await rows().toEqual([expect.stringContaining('Added')]);
  const pieces = platform
    .requests(`${UPLOAD}-chunk`)
    .map(({ body }) => Object(body) as Record<string, File | string>);
  expect(pieces.map(({ chunk_index, chunk }) => [chunk_index, (chunk as File).size])).toEqual([
    ['0', 8 * MIB],
    ['1', 8 * MIB],
    ['2', MIB],
  ]);
  expect(ownBrain().notebooks[0]!.sources.at(-1)).toMatchObject({ name: 'talk.mp3', size: talk.bytes });
  await dropInto(app, [talk]);
  await rows().toEqual([expect.anything(), expect.stringContaining('Already in this notebook')]);
  expect(platform.requests(`${UPLOAD}-chunk`)).toHaveLength(3);
});

test('sources get ready while the owner types, and then the polling stops', async () => {
  const app = await sharedApp();
  const { page, platform } = app;
  await openScreen(app, 'brain');
  await openNotebook(app, 'Office');
  await page.locator('.brain-body:focus').waitFor();
  await openTab(app, 'notes');
  const note = page.getByPlaceholder('Write a note');
  await openTab(app, 'sources');
  await dropInto(app, [{ name: 'broken.txt' }]);
  const row = page.locator('.brain-source-list .list-row', { hasText: 'broken.txt' });
  await openTab(app, 'notes');
  await note.pressSequentially('Half a thought', { delay: 120 });
  await openTab(app, 'sources');
  await page.getByPlaceholder('Search sources').pressSequentially('broken', { delay: 200 });
  await expect.poll(() => row.innerText(), { timeout: 15_000 }).toContain('Failed');
  await expect.poll(() => page.locator(':focus').inputValue()).toBe('broken');
  await row.click();
  await app.text('.brain-source-beside .write-why').toBe('The file ended in the middle of a page.');
  await press(app, 'Try again');
  await expect.poll(() => row.innerText(), { timeout: 15_000 }).toContain('Ready');
  await expect.poll(() => page.locator('.brain-text').inputValue()).toHaveLength(100);
  await openTab(app, 'notes');
  await expect.poll(() => note.inputValue()).toBe('Half a thought');

  await openTab(app, 'overview');
  await app.text('.ns-md').toContain('broken');
  await page.getByText('Writing the overview…').waitFor({ state: 'hidden' });
  const polls = () => platform.requests('GET /api/kb/notebooks/{notebook}/overview').length;
  await page.waitForTimeout(1000);
  const before = polls();
  await page.waitForTimeout(3500);
  expect(polls()).toBe(before);
});

test('of a large notebook without counts, the sources are read less and less often until the last is ready', async () => {
  const app = await sharedApp();
  const { page, platform } = app;
  const { addLongNotebook, ownBrain } = await platform.area('brain');
  addLongNotebook(201);
  const source = ownBrain().notebooks.at(-1)!.sources.at(-1)!;
  source.doneAt = Infinity;
  const overview = 'GET /api/kb/notebooks/{notebook}/overview';
  platform.answer(overview, { body: { overview_text: 'Orders of the harbor market' } });
  await takeClock(app);
  await openScreen(app, 'brain');
  await openNotebook(app, 'Long notebook');
  await app.text('.brain-badges').toContain('Processing');

  const asked = (route: string) => platform.requests(route).length;
  const readings = () => asked('GET /api/kb/notebooks/{notebook}/documents');
  const before = readings();
  for (let turn = 0; turn < 15; turn++) {
    const polls = asked(overview);
    await page.clock.fastForward(3000);
    await expect.poll(() => asked(overview)).toBeGreaterThan(polls);
  }
  expect(readings() - before).toBeLessThan(6);
  source.doneAt = 0;
  await page.clock.fastForward(60_000);
  await app.text('.brain-badges').not.toContain('Processing');

  await openTab(app, 'chat');
  await press(app, 'All sources (201)');
  await press(app, 'Clear selection', SHEET);
  const choices = page.locator(`${SHEET} .brain-choice`);
  await expect.poll(() => countScrolled(choices)).toBeGreaterThan(100);
  await page.locator(SHEET).getByRole('searchbox').fill('order');
  await expect.poll(() => choices.count()).toBeLessThan(50);
  await page.locator(SHEET).getByRole('searchbox').fill('order 199');
  await page.locator(SHEET).getByLabel('Order 199').check();
  await page.locator(SHEET).getByRole('searchbox').fill('');
  await press(app, 'Use these sources', SHEET);
  await page.getByRole('button', { name: 'Sources: 1 of 201' }).waitFor();
});

test('questions are answered from the chosen sources, and their passages lead there', async () => {
  const app = await sharedApp();
  const { page, platform } = app;
  const ASK = 'POST /api/kb/notebooks/{notebook}/query';
  const ask = async (question: string) => {
    await page.getByPlaceholder('Ask about your sources').fill(question);
    await page.keyboard.press('Enter');
  };
  const effort = page.locator('.brain-option select').last();
  const latest = () => expect.poll(() => page.locator('.brain-said').last().innerText(), { timeout: 15_000 });
  await openScreen(app, 'brain');
  await openNotebook(app, 'Office', 'chat');
  await latest().toContain('6.50'); // the last answer of an earlier conversation
  await page.getByPlaceholder('Ask about your sources').fill('When does');
  await press(app, 'Back');
  await openNotebook(app, 'Office', 'chat');
  await expect.poll(() => page.getByPlaceholder('Ask about your sources').inputValue()).toBe('When does');
  await ask('When does the café terrace open?');
  await latest().toContain('from May to October');
  await page.locator('.brain-said').last().locator('.ns-ref').first().click();
  await choose(app, 'Open source');
  await app.text('.brain-source-beside h3').toBe('Opening hours');

  await openTab(app, 'chat');
  await press(app, 'All sources (4)');
  await press(app, 'Clear selection', SHEET);
  await page.locator(SHEET).getByLabel('Suppliers').check();
  await press(app, 'Use these sources', SHEET);
  await effort.selectOption('deep');
  await ask('When does the terrace open?');
  await latest().toMatch(/Searching your sources · \d+%/);
  await latest().toContain('couldn’t find anything');
  expect(platform.requests(ASK).at(-1)!.body).toMatchObject({ source_ids: [expect.any(String)] });

  platform.answer(ASK, { status: 500, times: 1 });
  await ask('Who sells flour?');
  await latest().toBe('Couldn’t get an answer. Try again.');
  await effort.selectOption('quick');
  await ask('Who sells flour?');
  await latest().toContain('Northside Mill');
  await page.locator('.brain-said').last().getByRole('button', { name: 'Save as note' }).click();
  await openTab(app, 'notes');
  await app.text('.brain-note').toContain('Northside Mill');

  // an answer that arrives after the owner has begun a new conversation doesn't show in the new one
  await openTab(app, 'chat');
  await press(app, 'New conversation');
  await ask('Which flour is there?');
  await press(app, 'New conversation');
  await expect.poll(() => platform.requests('GET /api/kb/notebooks/{notebook}/chat-sessions').length).toBe(6);
  await expect.poll(() => page.locator('.brain-said').count()).toBe(0);
  await openTab(app, 'history');
  await page.locator('.brain-source-list:visible .list-row', { hasText: 'Which flour' }).click();
  await latest().toContain('Northside');

  await press(app, 'Back');
  await openNotebook(app, 'Recipes', 'graph');
  await expect.poll(() => page.locator('.brain-map circle').count()).toBe(18);
  await page.locator('.brain-map g').nth(1).press('Enter');
  await app.text('.brain-source-beside h3').toBe('Sourdough kneading');
});
