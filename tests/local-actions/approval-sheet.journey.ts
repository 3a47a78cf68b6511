import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { speak } from '../support/frame.ts';
import { openApp, sharedApp, type Journey } from '../support/journey.ts';
import { hasPracticeDesktop, startPracticeDesktop } from '../support/owners-desktop.ts';
import { bridgeOf } from '../support/practice-app.ts';
import { longLetter, sampleCards } from '../support/sample-cards.ts';

/** Without an agent's id an approval card belongs to no conversation, so it shows in the corner of the screen. */
const maya = { agent_id: '', agent_name: 'Maya' };
const askToOpen = ({ platform }: Journey, url: string) =>
  platform.queueAction({ ...maya, kind: 'open_url', payload: { url } }).outcome;
const textOf = (sheet: Page, selector: string) => expect.poll(() => sheet.locator(selector).allInnerTexts());

test('clicks are ignored when a card has just appeared; after that, each answer reaches the agent as given', async () => {
  const app = await sharedApp();
  const first = app.platform.queueAction({ ...maya, kind: 'clipboard_write', payload: { text: 'Hello' } });
  const sheet = await app.pageOf('approval-sheet');
  await textOf(sheet, '#sheet-name, #sheet-verb, #sheet-subject').toEqual([
    'Maya',
    'wants to write to your clipboard',
    'Hello',
  ]);

  const second = askToOpen(app, 'https://shop.example/b');
  await textOf(sheet, '#sheet-waiting').toEqual(['1 more waiting']);
  // a click and Escape arrive at the moment when the next card appears
  await sheet.evaluate(() => {
    const watcher = new MutationObserver(() => {
      watcher.disconnect();
      document.querySelector<HTMLElement>('.ask-allow')?.click();
      dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape' }));
    });
    watcher.observe(document.querySelector('#sheet-answers')!, { childList: true });
  });
  await sheet.locator('.ask-deny:enabled').dispatchEvent('keydown', { key: 'Escape' });
  expect(await first.outcome).toMatchObject({ status: 'denied' });

  await textOf(sheet, '#sheet-subject').toEqual(['https://shop.example/b']);
  const { item } = await app.qv2.approvalState();
  expect(await app.qv2.approvalAnswer(item?.id ?? '', { choice: 'allow' })).toMatchObject({
    reason: 'not_the_card',
  });
  await sheet.getByRole('button', { name: 'More options' }).click();
  await sheet.getByRole('button', { name: 'Always allow this website' }).click();
  expect(await second).toMatchObject({ status: 'completed' });
  expect(await askToOpen(app, 'https://shop.example/c')).toMatchObject({ status: 'completed' });
  await expect.poll(app.computer.opened).toEqual(['https://shop.example/b', 'https://shop.example/c']);
  expect(await bridgeOf(sheet).approvalState()).toEqual({ item: null, waiting: 0 });
});

test('a long text can be read in full, and keeps its scroll position when another card or language comes', async () => {
  const app = await sharedApp();
  const text = `<b>${longLetter}</b>`;
  app.platform.queueAction({ ...maya, kind: 'clipboard_write', payload: { text } });
  const sheet = await app.pageOf('approval-sheet');
  const block = sheet.locator('#sheet-subject .ask-scroll');
  await block.locator('.ask-rest').click();
  await expect.poll(() => block.textContent()).toBe(text);

  await block.evaluate((scrolling) => (scrolling.scrollTop = 500));
  app.showCard({ ...sampleCards['huge-file'], ...maya });
  await textOf(sheet, '#sheet-waiting').toEqual(['1 more waiting']);
  await sheet.locator('.ask-more').click();
  await speak(app, 'he');
  await textOf(sheet, 'html[dir=rtl] #sheet-verb').toEqual(['רוצה לכתוב ללוח ההעתקה']);
  await expect.poll(() => sheet.locator('.ask-menu').isVisible()).toBe(true);
  await expect.poll(() => block.evaluate(({ scrollTop }) => scrollTop)).toBe(500);

  await sheet.locator('.ask-deny').click();
  const content = sheet.locator('.ask-detail .ask-scroll');
  const isWhole = /^1,Sour[^]*\n10000,Sour[^]*\n20000,Sourdough,2,paid$/;
  await expect.poll(() => content.textContent()).toMatch(/^1,Sour[^]*20000,Sourdough,2,paid$/);
  await expect.poll(() => content.textContent()).not.toMatch(isWhole);
  while (await content.locator('.ask-rest').count()) await content.locator('.ask-rest').click();
  await expect.poll(() => content.textContent()).toMatch(isWhole);
});

test('a shortened text also shows its end, without scrolling', async () => {
  const app = await sharedApp();
  const added = [...Array(20).fill(longLetter.slice(0, 300)), ...Array(30).fill(''), 'The last line'];
  const lines = added.map((text, at) => ({ t: '+' as const, text, n: at + 1 }));
  const change = { added: lines.length, removed: 0, hunks: [{ old_start: 1, new_start: 1, lines }] };
  for (const [card, end] of [
    [{ ...sampleCards['other-program'], detail: longLetter }, longLetter.slice(-20)],
    [{ ...sampleCards.command, kind: 'clipboard_write', subject: longLetter }, longLetter.slice(-20)],
    [{ ...sampleCards.edit, change }, '30 blank lines The last line'],
  ] as const) {
    app.showCard({ ...card, ...maya });
    const sheet = await app.pageOf('approval-sheet');
    const block = sheet.locator('.ask-scroll', { has: sheet.locator('.ask-rest') }).first();
    await expect.poll(async () => (await block.innerText()).replace(/\s+/g, ' ')).toContain(end);
    await expect.poll(() => block.evaluate((shown) => shown.scrollHeight - shown.clientHeight)).toBe(0);
    await sheet.locator('.ask-deny').click();
  }
});

test.skipIf(!hasPracticeDesktop)(
  'an approval card appears on top in the corner, and the owner’s window keeps the keyboard focus',
  async () => {
    const desktop = await startPracticeDesktop();
    const app = await openApp({ env: desktop.env });
    await app.mainView();
    await expect.poll(desktop.windows).toMatchObject([{ focused: true }]);
    await expect.poll(() => app.page.evaluate(() => document.hasFocus())).toBe(true);
    const blurs = await app.page.evaluateHandle(() => {
      const seen: number[] = [];
      addEventListener('blur', () => seen.push(Date.now()));
      return seen;
    });

    const outcome = askToOpen(app, 'https://shop.example/');
    const sheet = await app.pageOf('approval-sheet');
    await sheet.locator('.ask-allow:enabled').waitFor();
    await expect.poll(desktop.windows).toMatchObject([{ focused: true }, { focused: false, onTop: true }]);
    await expect.poll(() => sheet.evaluate(() => [screenX, screenY])).toEqual([1280 - 440 - 16, 16]);
    expect(await blurs.jsonValue()).toEqual([]);

    await sheet.locator('.ask-allow').click();
    expect(await outcome).toMatchObject({ status: 'completed' });
    await expect.poll(desktop.windows).toHaveLength(1);
  },
);
