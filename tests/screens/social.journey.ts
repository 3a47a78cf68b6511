import { createHash } from 'node:crypto';
import { createReadStream } from 'node:fs';
import { truncate, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { FileChooser } from 'playwright-core';
import { expect, test } from 'vitest';
import { h264, madeFilm, source } from '../../practice-platform/films/film-files.ts';
import { carried } from '../support/composer.ts';
import { holdNext } from '../support/gate.ts';
import { sharedApp, type Journey } from '../support/journey.ts';
import { leaveScreen, openScreen, openTab, press } from '../support/screens.ts';
import { switchTo } from '../support/sidebar.ts';

/** How long an upload may take, or a video until it starts. */
const SLOW = { timeout: 60_000 };

const clip = (name: string, seconds: number) =>
  madeFilm(name, async () => [
    ...source('testsrc2', `s=180x320:r=10:d=${seconds}`),
    ...[...h264, '-preset', 'ultrafast', '-movflags', '+faststart'],
  ]);

async function choose({ page }: Journey, button: string, files: Parameters<FileChooser['setFiles']>[0]) {
  const [chooser] = await Promise.all([
    page.waitForEvent('filechooser'),
    page.locator('#embed-host').getByRole('button', { name: button }).first().click(),
  ]);
  await chooser.setFiles(files);
}

const column = (app: Journey, title: string) =>
  app.page.locator('.hub-column', { has: app.page.getByRole('heading', { name: title }) });
const titles = (app: Journey) => expect.poll(() => app.page.locator('.hub-card-title').allInnerTexts());

async function openItem(app: Journey, title: string) {
  await openScreen(app, 'social');
  await app.page.locator('.hub-card', { hasText: title }).click();
  await app.text('.review h2').toBe(title);
}

const videoTime = ({ page }: Journey) =>
  page.locator('.review-media video').evaluate((video: HTMLVideoElement) => video.currentTime);
const refresh = ({ page }: Journey) => page.locator('#btn-embed-reload').click();

test('an empty business gets its first video and its first idea, and the board narrows', async () => {
  const app = await sharedApp();
  const { page } = app;
  await switchTo(app, 'Levi Garden Design');
  await app.text('#agent-list').toContain('Ruth');
  await openScreen(app, 'social');
  await app.text('.hub .empty strong').toBe('The bank is empty');
  await choose(app, 'Upload a video or photo', await clip('short-test.mp4', 12));
  await app.text('.review h2').toBe('short-test');
  await expect
    .poll(() => page.locator('.review-media video').evaluate((video: HTMLVideoElement) => video.duration))
    .toBeCloseTo(12, 0);

  await press(app, 'Content');
  await press(app, 'New idea');
  const sheet = page.locator('.sheet-cover dialog');
  await sheet.getByLabel('Title').fill('Ten plants for shade');
  await sheet.getByRole('button', { name: 'TikTok' }).click();
  await sheet.getByRole('button', { name: 'Rating 4 of 5' }).click();
  app.platform.answer('POST /api/content/items', { delay: 3000, times: 1 });
  await sheet.getByRole('button', { name: 'Add to the bank' }).click();
  // choices made while the idea is being sent would be lost, so they are refused
  const late = sheet.getByRole('button', { name: 'Instagram' });
  await late.click();
  await expect.poll(() => late.getAttribute('aria-pressed')).toBe('false');
  await expect.poll(() => column(app, 'Idea bank').innerText()).toMatch(/Ten plants for shade[^]*★★★★/);
  await titles(app).toEqual(['Ten plants for shade', 'short-test']);

  await press(app, 'TikTok');
  await titles(app).toEqual(['Ten plants for shade']);
  await press(app, 'All platforms');
  const search = page.getByRole('searchbox', { name: 'Search all content' });
  await search.fill(' short ');
  await titles(app).toEqual(['short-test']);
  expect(app.platform.requests('GET /api/content/items').at(-1)?.query).toEqual({ q: 'short' });
  await search.fill('');
  await titles(app).toHaveLength(2);

  await press(app, 'New business');
  await page.getByRole('textbox', { name: 'Business name' }).fill('Levi Pots');
  await page.keyboard.press('Enter');
  await app.text('.hub .empty').toBe('Nothing matches these filters');
  await expect
    .poll(() => page.getByRole('button', { name: /^Levi Pots/ }).getAttribute('aria-pressed'))
    .toBe('true');
});

test('beside the chat, where the stages of the board are below each other, each is one press away', async () => {
  const app = await sharedApp();
  const { page } = app;
  await page.setViewportSize({ width: 1000, height: 700 });
  await openScreen(app, 'social');
  const ways = page.getByRole('navigation', { name: 'Board' });
  for (const stage of ['Published 15', 'In review 5']) {
    await ways.getByRole('button', { name: stage }).click();
    await app.text('.hub-column h2:focus').toBe(stage);
    const fromWays = async () => {
      const [heading, row] = [
        await page.locator('.hub-column h2:focus').boundingBox(),
        await ways.boundingBox(),
      ];
      return heading!.y - row!.y - row!.height;
    };
    await expect.poll(fromWays).toBeGreaterThanOrEqual(0);
    await expect.poll(fromWays).toBeLessThan(60);
  }
  await page.setViewportSize({ width: 1900, height: 900 });
  await expect.poll(() => ways.isVisible()).toBe(false);
});

test('a comment lands on its second, version 2 arrives beside version 1, and the new one is approved', async () => {
  const app = await sharedApp();
  const { page, platform } = app;
  await openItem(app, 'Meet the new oven');
  const video = page.locator('.review-media video');
  const box = page.locator('.review-composer textarea');
  await expect
    .poll(() => video.evaluate((one: HTMLVideoElement) => one.duration), { timeout: 20_000 })
    .toBe(20);
  await page.locator('.review-line').evaluate((line: HTMLInputElement) => {
    for (const second of ['7.5', '12', '7.5']) {
      line.value = second;
      line.dispatchEvent(new Event('input'));
    }
  });
  await expect.poll(() => videoTime(app)).toBe(7.5);
  await expect
    .poll(() => video.evaluate((one: HTMLVideoElement) => one.readyState), { timeout: 20_000 })
    .toBeGreaterThan(1);
  await box.fill('Turn the light on');
  await page.locator('.review-line').fill('12');
  await box.press('Enter');
  await app.text('.review-comment').toMatch(/0:07\.5[^]*Turn the light on/);
  await expect.poll(() => box.inputValue()).toBe('');
  await box.pressSequentially('Next');
  await page.locator('.review-line').fill('3');
  await app.text('.review-second').toBe('0:12.0');
  await box.fill('');
  await page.getByRole('button', { name: 'Go to 0:07.5' }).click();
  await expect.poll(() => videoTime(app)).toBe(7.5);
  await app.text('.review-pin').toBe('0:07.5 · Turn the light on');

  await press(app, 'Send comments to Claude');
  await app.text('.ns-toast').toContain('The request for Claude is copied');
  await expect
    .poll(() => page.evaluate(() => navigator.clipboard.readText()))
    .toContain('0:07.5 (Version 1): Turn the light on');

  await box.fill('And the sound');
  await press(app, 'Play');
  await expect.poll(() => videoTime(app), SLOW).toBeGreaterThan(7.8);
  const playing = await video.elementHandle();
  const social = await platform.area('social');
  social.produce('item-oven');
  await refresh(app);
  await app.text('.review-arrival p').toBe('Version 2 just arrived');
  await expect
    .poll(() => playing?.evaluate((one) => one.isConnected && !(one as HTMLVideoElement).paused))
    .toBe(true);
  await expect.poll(() => box.inputValue()).toBe('And the sound');

  await press(app, 'Show it');
  await app.text('.review-comment').toContain('Fixed in version 2, check it');
  await press(app, 'Close', '.review-comments');
  await app.text('.review-panel').toContain('No open comments on this version.');
  await press(app, 'Approve version 2');
  await app.text('.review-approved').toBe('Version 2 approved');
  await openTab(app, 'rounds');
  await app
    .text('.review-panel')
    .toMatch(/Version 2[^]*Approved[^]*Fixed 1[^]*Version 1[^]*One note of mine/);
  await press(app, 'Content');
  await expect.poll(() => column(app, 'Approved').innerText()).toContain('Meet the new oven');
});

const digest = async (path: string) => {
  const hash = createHash('sha256');
  for await (const piece of createReadStream(path)) hash.update(piece);
  return hash.digest('hex');
};

test('a file is held against the networks first; a large one resumes, also into another business', async () => {
  const app = await sharedApp();
  const { page, platform, computer } = app;
  await openItem(app, 'Meet the new oven');
  const sheet = page.locator('.sheet-cover dialog');
  const uploads = () => platform.requests('POST /api/content/items/{item}/uploads').length;

  await choose(app, 'Upload version', await clip('long-test.mp4', 100));
  await expect.poll(() => sheet.innerText()).toMatch(/Instagram takes videos up to 1:00. This one is 1:40/);
  expect(uploads()).toBe(0);
  await sheet.getByRole('button', { name: 'Upload anyway' }).click();
  await expect.poll(() => page.locator('.review-label').first().innerText(), SLOW).toContain('Version 2');

  await choose(app, 'Upload version', {
    name: 'broken.mp4',
    mimeType: 'video/mp4',
    buffer: Buffer.from('no film'),
  });
  await app.text('.ns-toast').toMatch(/^The file broken\.mp4 could not be read/);

  platform.answer('PUT /api/content/uploads/{upload}', { cut: true, times: 1 });
  await choose(app, 'Upload version', await clip('short-test.mp4', 12));
  await expect.poll(() => page.locator('.ns-toast').last().innerText()).toMatch(/connection|upload/i);
  await press(app, 'Version from a link');
  await sheet.getByLabel('Link to the file').fill(' https://elsewhere.example/film.mp4 ');
  await sheet.getByRole('button', { name: 'Add the version' }).click();
  await expect.poll(() => sheet.innerText()).toContain('This link doesn’t lead to a file.');
  await page.keyboard.press('Escape');
  await press(app, 'Discard', 'dialog.confirm-dialog');

  const large = join(computer.home, 'large.mp4');
  await writeFile(large, 'Not a film, but every byte counts.');
  await truncate(large, 100_000_000);
  const pieces = () => platform.requests('PUT /api/content/uploads/{upload}');
  const before = pieces().length;
  (await platform.area('social')).resumeNextAt(0);
  await choose(app, 'Upload version', large);
  await expect.poll(() => pieces().length - before, SLOW).toBeGreaterThan(3);
  await switchTo(app, 'Levi Garden Design');
  await expect.poll(() => page.locator('.ns-toast').last().innerText(), SLOW).toBe('large.mp4 was uploaded');
  expect(new Set(pieces().map(({ businessId }) => businessId))).toEqual(new Set(['business-bakery']));
  const arrived = (await platform.area('social')).uploaded();
  expect(await digest(arrived!)).toBe(await digest(large));
});

test('slides are put in order by dragging and by buttons, and a text post is approved', async () => {
  const app = await sharedApp();
  const { page, platform } = app;
  await openItem(app, 'What’s in the breakfast box');
  const order = () =>
    expect.poll(() =>
      page
        .locator('.hub-slides img')
        .evaluateAll((all) => all.map((one) => /bread-(\d)/.exec((one as HTMLImageElement).src)?.[1])),
    );
  await order().toEqual(['1', '2', '3', '4']);
  const slides = page.locator('.hub-slides > li');
  await slides.nth(2).dragTo(slides.first());
  await order().toEqual(['3', '1', '2', '4']);
  await app.text('.review-slides [role=status]').toBe('Order saved');
  const saves = () =>
    expect.poll(() => platform.requests('PUT /api/content/items/{item}/slides').length, SLOW);
  const letItemGo = holdNext(app, 'GET /api/content/items/{item}');
  // the app also reads the item before it saves the order; only the read after that has to wait
  platform.answer('GET /api/content/items/{item}', { times: 1 });
  // a double click moves it once: the next slide is under the pointer by then, and its button would move it back
  await slides.first().getByRole('button', { name: 'Move later' }).dblclick();
  await order().toEqual(['1', '3', '2', '4']);
  await saves().toBe(2);
  // the owner moves a slide again while the app reads the item after the save
  await slides.nth(1).getByRole('button', { name: 'Move later' }).click();
  letItemGo();
  await saves().toBe(3);
  await app.text('.review-slides [role=status]').toBe('Order saved');
  await order().toEqual(['1', '2', '3', '4']);

  const refusal = { status: 409, body: { detail: 'Too late / מאוחר מדי' }, times: 1 };
  platform.answer('PUT /api/content/items/{item}/slides', refusal);
  await slides.nth(3).getByRole('button', { name: 'Remove' }).click();
  await app.text('.review-slides [role=alert]').toBe('Too late');
  await order().toEqual(['1', '2', '3', '4']);

  await press(app, 'Content');
  await page.locator('.hub-card', { hasText: 'We’re looking for a night baker' }).click();
  await press(app, 'Edit the text');
  await page.getByLabel('Hook').fill('Early bird?');
  await press(app, 'Save');
  await app.text('.review-text').toContain('Early bird?');
  await press(app, 'Approve the text');
  await app.text('.review-title').toContain('Approved');
});

test('copy shows in its network’s preview, and what is typed outlasts a poll, a comment and a failed save', async () => {
  const app = await sharedApp();
  const { page, platform } = app;
  await openItem(app, 'How our croissants get their layers');
  await openTab(app, 'copy');
  await press(app, 'TikTok', '.review-panel');
  const caption = page.getByLabel('Post text');
  const hook = 'A first line that is so long that a feed folds it somewhere before its end, which is here';
  await caption.fill(hook);
  platform.answer('PUT /api/content/items/{item}/copy/{platform}', { status: 500, times: 1 });
  await press(app, 'Save');
  await app.text('.review-panel .failure').toBe('Something went wrong. Please try again.');
  await page.locator('.review-composer textarea').fill('One more thing');
  await page.keyboard.press('Enter');
  await app.text('.review-side [data-tab=comments]').toContain('2 open');
  await refresh(app);
  await expect.poll(() => caption.inputValue()).toBe(hook);
  await press(app, 'Save');
  await app.text('.review-panel [role=status]').toBe('Saved');
  await openTab(app, 'preview');
  await page.locator('.review-panel [data-tab=tiktok]').click();
  await app.text('.hub-caption').toMatch(/^A first line .* its end, … more$/);
  await press(app, '… more');
  await app.text('.hub-caption').toContain('which is here');

  await openTab(app, 'details');
  const title = page.getByRole('textbox', { name: 'Title' });
  await title.fill('Layers');
  await page.getByLabel('Stage').selectOption('archived');
  await press(app, 'Save changes');
  await app.text('.review h2').toBe('Layers');
  await press(app, 'Content');
  await titles(app).not.toContain('Layers');
});

test('the library tells what worked, and an insight becomes an idea', async () => {
  const app = await sharedApp();
  const { page, computer } = app;
  await openScreen(app, 'social');
  await openTab(app, 'library');
  const rows = page.locator('.hub-table tbody tr');
  await expect.poll(() => rows.first().innerText()).toMatch(/The first loaf of the day[^]*18,400[^]*Worked/);
  const count = await rows.count();
  await press(app, 'All time');
  await expect.poll(() => rows.count()).toBeGreaterThan(count);
  await press(app, 'View post');
  await expect.poll(computer.opened).toEqual(['https://instagram.practice.example/p/1']);

  await openTab(app, 'insights');
  await press(app, 'An idea inspired by this');
  const sheet = page.locator('.sheet-cover dialog');
  await expect
    .poll(() => sheet.getByLabel('The idea, script').inputValue())
    .toBe('An idea inspired by this: The first loaf of the day');
  await expect
    .poll(() => sheet.getByRole('button', { name: 'Instagram' }).getAttribute('aria-pressed'))
    .toBe('true');
});

test('a proposed rule is accepted, reworded, retired and restored, and a style reaches its item', async () => {
  const app = await sharedApp();
  const { page } = app;
  await openScreen(app, 'social');
  await openTab(app, 'brain');
  const rule = page.locator('.rule[data-id=rule-hold]');
  await rule.getByRole('button', { name: 'Where this came from' }).click();
  await expect
    .poll(() => rule.innerText())
    .toMatch(/"How our croissants get their layers", version 3[^]*second 0:08/);
  await rule.getByRole('button', { name: 'Accept' }).click();
  await expect.poll(() => page.locator('.hub-main-side').innerText()).not.toContain('Proposals waiting');
  await expect.poll(() => rule.innerText()).toContain('Confirmed'); // the rule is still unfolded and shows its history
  await rule.getByRole('button', { name: 'Edit' }).click();
  await rule.getByRole('textbox').fill('Hold every close-up');
  await rule.getByRole('button', { name: 'Save' }).click();
  await expect.poll(() => rule.locator('.rule-body').innerText()).toBe('Hold every close-up');
  await rule.getByRole('button', { name: 'Retire' }).click();
  await expect.poll(() => rule.count()).toBe(0);
  await page.getByLabel('Include retired rules').check();
  await rule.getByRole('button', { name: 'Restore' }).click();
  await expect.poll(() => rule.getAttribute('data-status')).toBe('active');

  await page.getByRole('textbox', { name: 'Style name' }).fill('Night shift');
  await press(app, 'Add style');
  const form = page.locator('section.ns-card', { hasText: 'New rule' });
  await form.getByRole('textbox').fill('Only warm light');
  await form.locator('select').first().selectOption('default');
  await form.locator('select').nth(2).selectOption({ label: 'Night shift' });
  await press(app, 'Add to the brain');
  await expect.poll(() => page.locator('.hub-main-side').innerText()).toContain('Only warm light');

  await openItem(app, 'Meet the new oven');
  await page.locator('.review-side [data-tab=brain]').click();
  await page.getByLabel('This content’s style').selectOption({ label: 'Night shift' });
  await app.text('.review-panel').toContain('Only warm light');
});

test('a dropped picture becomes an idea by the chat, and proposals are answered once', async () => {
  const app = await sharedApp();
  const { page, platform } = app;
  await openScreen(app, 'social');
  await openTab(app, 'chat');
  await page.locator('.hub-chat-head select').selectOption({ label: 'The Corner Café' });
  await app.text('.hub-chat').toContain('Write here as to an editor');
  await page.dispatchEvent('.hub-chat', 'drop', {
    dataTransfer: await carried(app, [{ name: 'terrace.png' }]),
  });
  await app.text('.hub-files li').toContain('terrace.png');
  const box = page.locator('.hub-composer textarea');
  const say = async (words: string) => {
    await box.fill(words);
    await expect
      .poll(() => page.getByRole('button', { name: 'Send', exact: true }).last().isEnabled())
      .toBe(true);
    await box.press('Enter');
  };
  await say('idea: Coffee on the terrace');
  await app.text('.hub-receipt').toContain('New idea in the bank: "Coffee on the terrace"');
  await expect.poll(() => page.locator('#chat-pane').innerText()).not.toContain('terrace.png');
  await openTab(app, 'board');
  await expect.poll(() => column(app, 'Idea bank').innerText()).toContain('Coffee on the terrace');

  await openTab(app, 'chat');
  await box.fill('Please approve');
  await leaveScreen(app);
  await openScreen(app, 'social');
  await openTab(app, 'chat');
  await expect.poll(() => box.inputValue()).toBe('Please approve'); // the half-written text is still in the box
  await say('Please approve the oven');
  const proposal = page.locator('.hub-proposal').last();
  await proposal.getByRole('button', { name: 'Approve' }).click();
  await expect.poll(() => proposal.innerText()).toContain('Done');
  await say('Please approve the next one');
  await expect.poll(() => page.locator('.hub-proposal').count()).toBe(2);
  const refusal = { status: 409, body: { detail: { code: 'proposal_closed', message: 'Closed' } } };
  platform.answer('POST /api/content/chat/{message}/proposals/{index}', refusal);
  await proposal.getByRole('button', { name: 'Not now' }).click();
  await app.text('.hub-chat > .failure').toBe('This proposal was already answered');
});

test('an outage doesn’t interrupt typing or playing, and ten videos start one after another', async () => {
  const app = await sharedApp();
  const { page, platform } = app;
  await openItem(app, 'Meet the new oven');
  const box = page.locator('.review-composer textarea');
  await box.fill('Half a thought');
  const failing = platform.answer('* /api/content/{rest*}', { status: 503 });
  await refresh(app);
  await expect.poll(() => platform.requests('GET /api/content/items/{item}').length).toBeGreaterThan(1);
  await expect.poll(() => box.inputValue()).toBe('Half a thought');
  await press(app, 'Content');
  await app.text('.hub-trouble').toContain('Try again');
  failing();
  await press(app, 'Try again');
  await app.texts('.hub-trouble > *').toEqual([]);

  const cards = page.locator('.hub-card:has(.hub-length)');
  for (let at = 0; at < 10; at++) {
    await cards.nth(at).click();
    await press(app, 'Play');
    await expect.poll(() => videoTime(app), SLOW).toBeGreaterThan(0.2);
    await press(app, 'Content');
  }
  await leaveScreen(app);
  const open = () => platform.requests('* /api/content/{rest*}').filter((request) => request.open).length;
  await expect.poll(open, SLOW).toBe(0);

  (await platform.area('social')).openToOwner(false);
  await openScreen(app, 'social');
  await app.text('.hub .empty').toBe('The content hub is not open on this account yet.');
});
