import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { saveAs } from '../support/chooser.ts';
import { sharedApp, type Journey } from '../support/journey.ts';
import { becomeOwner, becomeSecondOwner, leaveScreen, openScreen, press } from '../support/screens.ts';
import { practiceAccounts } from '../../practice-platform/index.ts';

const SEND = 'POST /api/tandrel/messages';
const box = '.wr-composer textarea';
const messages = '.wr-messages > li';
const lastAnswer = '.wr-messages > li:last-child .ns-md';
const panel = '.wr-panel';
const dialog = 'dialog.wr-library';

async function say({ page }: Journey, text: string) {
  await page.locator(box).fill(text);
  await page.locator(box).press('Enter');
}

const confirm = ({ page }: Journey, name: string) =>
  page.locator('dialog[open]').last().getByRole('button', { name, exact: true }).click();

const tabIn = ({ page }: Journey, name: string | RegExp) =>
  page.locator(panel).getByRole('button', { name }).first().click();

async function library(app: Journey, tab: string) {
  if (!(await app.page.locator(dialog).count())) await press(app, 'Library');
  await app.page.locator(dialog).getByRole('tab', { name: tab, exact: true }).click();
  return app.page.locator(dialog);
}

async function openConversation(app: Journey, title: string) {
  const window = await library(app, 'Conversations');
  await window.getByRole('button', { name: title, exact: true }).click();
  await window.waitFor({ state: 'detached' });
  await app.text('.wr-title').toBe(title);
}

async function inRoom(app: Journey) {
  await openScreen(app, 'workroom');
  await app.page.locator(`${box}:enabled`).waitFor();
  await app.page.locator('.wr-discovery').waitFor();
  return app;
}

const sentTo = ({ platform }: Journey) =>
  platform.requests(SEND).map(({ body }) => body as Record<string, unknown>);

test('who has no access reads so, an outage reads differently, and a request is offered, replaced and brought back', async () => {
  const app = await sharedApp();
  const { page, platform } = app;
  const area = await platform.area('workroom');
  area.set({ isOpen: false });
  const takeBack = platform.answer('GET /api/workroom/access', { status: 503 });
  await openScreen(app, 'workroom');
  await app.text('#embed-host [role=alert]').toBe('Couldn’t open the build room. Try again.');
  takeBack();
  await press(app, 'Try again');
  await app.text('#embed-host [role=alert]').toBe('This account doesn’t have the build room yet.');
  area.set({ isOpen: true });
  await press(app, 'Try again');
  await expect.poll(() => page.locator('.wr-discovery .wr-capability').count()).toBe(12);
  await page.locator(box).fill('Something of mine');
  await page
    .locator('.wr-discovery')
    .getByRole('button', { name: /^Landing page/ })
    .click();
  await expect.poll(() => page.locator(box).inputValue()).toBe('Build a landing page for ');
  await press(app, 'Undo');
  await expect.poll(() => page.locator(box).inputValue()).toBe('Something of mine');

  const focusedAt = (button: HTMLElement) => (button.click(), document.activeElement?.tagName);
  const tools = page.getByRole('button', { name: 'Tools', exact: true });
  expect(await tools.evaluate(focusedAt)).toBe('INPUT'); // at once, so that no letter is lost
  await page.keyboard.type('slides');
  await page.keyboard.press('Enter');
  await expect.poll(() => page.locator(box).inputValue()).toBe('Create a slideshow about ');
});

test('a landing page is built beside the conversation, opens in the app builder, and is announced to who looks elsewhere', async () => {
  const app = await inRoom(await sharedApp());
  const { page } = app;
  await say(app, 'Build a landing page for the spring cakes');
  await app.text(panel).toContain('Building your landing page');
  await app.text(lastAnswer).toContain('I’ve started building');
  await press(app, 'Open the app in its own window', panel);
  const viewer = () => app.context.pages().find((one) => /\/apps\/app_\w+\/preview/.test(one.url()));
  await expect.poll(viewer, { timeout: 30_000 }).toBeTruthy();

  await say(app, 'Now some campaign images');
  await app.texts('.wr-tab').toContain('Now some campaign images, warm');
  await tabIn(app, /images, warm/);
  await page.locator('.wr-stage img').waitFor();
  await say(app, 'And a website for the gift boxes');
  await app.text('.wr-notices').toContain('Your website is ready');
  await expect.poll(() => page.locator('.wr-tab[aria-current]').innerText()).toContain('images');
  await page.locator('.wr-notices').getByRole('button', { name: 'Open' }).click();
  await app.text(`${panel} h3`).toBe('Website');
  await press(app, 'App builder', panel);
  await app.text('.studio-picker :checked').toBe('The gift boxes');
});

test('an approval is decided once, in the chat or in the panel; a refused decision says why', async () => {
  const app = await inRoom(await sharedApp());
  const { page, platform } = app;
  const approve = 'POST /api/tandrel/approvals/{approval}/approve';
  const card = page.locator('.wr-chat .wr-card');
  await say(app, 'Send the menu to our regulars');
  await app.text('.wr-chat .wr-card').toContain('Send a message to 48 customers');
  const detail = 'Your plan sends no more messages this month.';
  platform.answer(approve, { status: 400, body: { detail }, times: 1 });
  await card.getByRole('button', { name: 'Approve' }).click();
  await app.text('.wr-chat .wr-card [role=alert]').toBe(detail);
  await card.getByRole('button', { name: 'Approve' }).dblclick();
  await app.text(lastAnswer).toContain('It’s on its way to all 48.');
  await expect.poll(() => card.count()).toBe(0);
  expect(platform.requests(approve)).toHaveLength(2);

  await say(app, 'Send it to the others too');
  await page.locator('.wr-chat .wr-card').getByRole('button', { name: 'Reject' }).waitFor();
  if (!(await page.locator(panel).isVisible())) await page.locator('.wr-head button').last().click();
  await tabIn(app, /^Activity/);
  await page.locator(panel).getByRole('button', { name: 'Reject' }).click();
  await app.text(lastAnswer).toContain('All right, I didn’t send it.');
  await expect.poll(() => page.locator('.wr').getByRole('button', { name: 'Approve' }).count()).toBe(0);
});

test('a reply survives cut streams with no word twice, a late answer arrives unasked, and "Stop" tells how it went', async () => {
  const app = await inRoom(await sharedApp());
  const { page, platform } = app;
  const area = await platform.area('workroom');
  area.set({ cutAfter: 9 });
  await say(app, 'Hello there');
  await app
    .text(lastAnswer)
    .toBe(
      'Happy to help. Tell me what it is for, and who will see it. A short description is enough to begin.',
    );
  await expect.poll(() => page.locator('.wr-replies > *').count()).toBe(0);
  area.set({ cutAfter: 0 });

  await say(app, 'Let the team plan the spring menu');
  await app.text(lastAnswer).toContain('I’ve handed this to the team.');
  await page.locator('.wr-composer').getByRole('button', { name: 'Stop' }).waitFor({ state: 'hidden' });
  await press(app, 'Work');
  await tabIn(app, /^Activity/);
  await app.text(panel).toContain('Collect the prices');
  await app
    .texts(messages)
    .toContain('The team is done: eight cakes, all with prices that hold until summer.');

  await say(app, 'Explain it slowly');
  await app.text('.wr-replies').toContain('the dough');
  await leaveScreen(app);
  await openScreen(app, 'workroom');
  await app.text('.wr-replies').toContain('One after the other: first the dough');
  area.set({ stopsSurely: false });
  await page.locator('.wr-composer').getByRole('button', { name: 'Stop' }).click();
  await confirm(app, 'Stop');
  await app.text('.ns-toasts').toContain('part of it could not be confirmed stopped');
  await app.text(lastAnswer).toContain('first the dough');
});

test('while a reply streams, what is selected and opened stays, and one click approves', async () => {
  const app = await inRoom(await sharedApp());
  const { page, platform } = app;
  await say(app, 'Send the menu to our regulars');
  const card = page.locator('.wr-chat .wr-card');
  await card.getByText('Recent steps').click();
  await say(app, 'Explain it slowly');
  await app.text('.wr-replies').toContain('One after');
  await page.locator('.wr-message.own > p').first().click({ clickCount: 3 });
  await app.text('.wr-replies').toContain('the icing');
  await expect
    .poll(() => page.evaluate(() => String(getSelection()).trim()))
    .toBe('Send the menu to our regulars');
  await expect.poll(() => card.locator('details').getAttribute('open')).toBe('');
  await card.getByRole('button', { name: 'Approve' }).click();
  await app
    .texts(messages)
    .toContain('The message to your 48 regular customers is written. It’s on its way to all 48.');
  expect(platform.requests('POST /api/tandrel/approvals/{approval}/approve')).toHaveLength(1);
});

test('quick messages land in one conversation, a failed one arrives once with its picture, and files that stay behind are named', async () => {
  const app = await inRoom(await sharedApp());
  const { page, platform } = app;
  await say(app, 'First');
  await say(app, 'Second');
  await expect.poll(() => sentTo(app).length).toBe(2);
  const [first, second] = sentTo(app);
  expect(first?.conversation_id).toBe('');
  expect(second?.conversation_id).toMatch(/\w/);
  await app.texts('.wr-message.own > p').toEqual(['First', 'Second']);

  const attach = async (...files: { name: string; mimeType: string; buffer: Buffer }[]) => {
    const [chooser] = await Promise.all([page.waitForEvent('filechooser'), press(app, 'Attach files')]);
    await chooser.setFiles(files);
  };
  const file = (name: string, text = 'rye') => ({ name, mimeType: 'image/png', buffer: Buffer.from(text) });
  await attach(file('cake.png'));
  await app.text('.wr-pill').toContain('cake.png');
  const takeBack = platform.answer(SEND, { status: 503 });
  await say(app, 'Look at this');
  await page.locator('.wr-message.failed').getByRole('button', { name: 'Try again' }).waitFor();
  takeBack();
  await page.locator('.wr-message.failed').getByRole('button', { name: 'Try again' }).click();
  await expect.poll(() => page.locator('.wr-message.failed').count()).toBe(0);
  const [failed, again] = sentTo(app).slice(-2);
  expect(again).toEqual(failed);
  expect(again?.image_refs).toHaveLength(1);
  await expect
    .poll(async () =>
      (await page.locator('.wr-message.own').allInnerTexts()).filter((text) => text.includes('Look')),
    )
    .toHaveLength(1);

  await attach(...Array.from({ length: 9 }, (_, at) => file(`${at + 1}.png`)));
  await app.text('.wr-attachments [role=alert]').toBe('Not attached: 9.png. A message has room for 8 files.');
  await app.texts('.wr-pill').toHaveLength(8);
  await page.locator('.wr-pill button').first().click();
  await attach(file('empty.png', ''));
  await app.text('.wr-attachments [role=alert]').toBe('empty.png is empty and wasn’t attached.');
  const long = 'x'.repeat(30_000);
  await page.locator(box).fill(long);
  await page.locator(box).press('Enter');
  await app.text('.wr-attachments [role=alert]').toContain('too long');
  await expect.poll(async () => (await page.locator(box).inputValue()).length).toBe(30_000);
});

test('results play, turn and compare; a review keeps what was typed, its cues and its request', async () => {
  const app = await inRoom(await sharedApp());
  const { page } = app;
  await openConversation(app, 'Launch of the spring menu');
  const picture = page.locator('.wr-stage img');
  await picture.waitFor();
  await press(app, 'Zoom in', panel);
  await press(app, 'Rotate', panel);
  await expect
    .poll(() => picture.evaluate(({ style }) => [style.inlineSize, style.rotate]))
    .toEqual(['125%', '90deg']);

  const entry = (name: string) => page.locator('.wr-desk > li', { hasText: name });
  await tabIn(app, /^Results/);
  await entry('Poster that was moved').getByRole('button', { name: 'Open' }).click();
  await app.text('.wr-media-status').toContain('Couldn’t load the file.');
  await press(app, 'Try again', panel);
  await tabIn(app, /^Results/);
  for (const name of ['Lemon cake', 'Strawberry cake']) await entry(name).getByRole('checkbox').check();
  await press(app, 'Compare', panel);
  await expect.poll(() => page.locator('.wr-compared img').count()).toBe(2);
  await press(app, 'Close comparison', panel);

  const save = async (tab: string, button: string, name: string) => {
    const window = await library(app, tab);
    if (tab === 'Runs') await window.getByRole('button', { name: 'All', exact: true }).click();
    await window.getByRole('button', { name: button }).click();
    const path = join(app.computer.home, name);
    expect(await saveAs(app, path)).toBe(name);
    await expect.poll(() => readFileSync(path, 'utf8')).toContain('Strawberry cake');
    return readFileSync(path, 'utf8');
  };
  expect(JSON.parse(await save('Report', 'Download report', 'work-report.json')).conversation).toHaveLength(
    2,
  );
  expect(await save('Runs', 'Export CSV', 'workroom-execution.csv')).toMatch(/^\ufeff"title","status"/);
  await page.keyboard.press('Escape');

  await entry('Answering machine').getByRole('button', { name: 'Review' }).click();
  const player = page.locator('.wr-stage audio');
  const seek = (to: number) =>
    player.evaluate((audio: HTMLAudioElement, time) => void (audio.currentTime = time), to);
  const cue = page.locator('.wr-cue-form textarea');
  await page.getByRole('button', { name: 'Add note here' }).and(page.locator(':enabled')).waitFor();
  for (const [at, text] of [
    [7.6, 'Too fast'],
    [2, 'Say the name'],
  ] as const) {
    await seek(at);
    await press(app, 'Add note here', panel);
    await cue.fill(text);
    await press(app, 'Add note', panel);
  }
  await app.texts('.wr-cues > li').toEqual(['0:07\nToo fast', '0:02\nSay the name']);
  await page.locator(panel).getByLabel('Notes').fill('Friendlier, please');
  await tabIn(app, /^Activity/);
  await say(app, 'Some campaign images');
  await app.text('.wr-notices').toContain('A result is ready');
  await leaveScreen(app);
  await openScreen(app, 'workroom');
  await page.locator('.wr-stage img').waitFor();
  await tabIn(app, /^Results/);
  await entry('Answering machine').getByRole('button', { name: 'Review' }).click();
  await expect.poll(() => page.locator(panel).getByLabel('Notes').inputValue()).toBe('Friendlier, please');
  await press(app, 'Ask for a fix', panel);
  await expect
    .poll(() => page.locator(box).inputValue())
    .toMatch(
      /^Fix needed: Answering machine\nhttp.*\n\nPlease change this:\nFriendlier, please\n\[0:07\] Too fast\n\[0:02\] Say the name$/,
    );
  await press(app, 'Save review', panel);
  await app.text('.wr-review-foot').toContain('Saved');
  await press(app, 'Back to results', panel);

  await entry('Answering machine').getByRole('checkbox').check();
  const path = join(app.computer.home, 'reviews.json');
  await press(app, 'Export reviews', panel);
  expect(await saveAs(app, path)).toBe('deliverable-review.json');
  await expect
    .poll(() => JSON.parse(readFileSync(path, 'utf8')).results)
    .toMatchObject([
      {
        title: 'Answering machine',
        kind: 'audio',
        notes: 'Friendlier, please',
        cues: [{ seconds: 7.6 }, {}],
      },
    ]);
}, 120_000);

test('conversations are pinned and archived, and a bookmarked message is found, saved and jumped to', async () => {
  const app = await inRoom(await sharedApp());
  const { page, computer } = app;
  let window = await library(app, 'Conversations');
  const row = (name: string) => window.getByRole('listitem').filter({ hasText: name });
  await row('Ideas for the gift boxes').getByRole('button', { name: 'Pin' }).click();
  await app.text(`${dialog} li`).toContain('Ideas for the gift boxes');
  await row('Contract with the mill').getByRole('button', { name: 'Archive' }).click();
  await expect.poll(() => row('Contract with the mill').count()).toBe(0);
  await openConversation(app, 'Ideas for the gift boxes');

  window = await library(app, 'Messages');
  await window.getByRole('searchbox').fill('idea 12)');
  await window.getByRole('button', { name: 'Bookmark' }).click();
  await window.getByRole('searchbox').fill('');
  await window.getByLabel('Bookmarked only').check();
  await app.texts(`${dialog} .wr-rows > li`).toHaveLength(1);
  const transcript = join(computer.home, 'conversation.md');
  await window.getByRole('button', { name: 'Markdown' }).click();
  expect(await saveAs(app, transcript)).toBe('conversation.md');
  await expect.poll(() => readFileSync(transcript, 'utf8').split('\n\n')[0]).toBe('## user');
  await window.getByRole('button', { name: 'Show in conversation' }).click();
  await expect.poll(() => page.evaluate(() => document.activeElement?.textContent)).toContain('(Idea 12)');
});

test('a notebook says when it isn’t saved, and stays with its owner through a sign-out', async () => {
  const app = await inRoom(await sharedApp());
  const { page } = app;
  await openConversation(app, 'Ideas for the gift boxes');
  let window = await library(app, 'Notebook');
  await window.getByLabel('Project', { exact: true }).fill('constructor');
  await window.getByLabel('Project brief').fill('Boxes for the holidays');
  await window.getByLabel('Add task').fill('Order ribbons');
  await window.getByLabel('Add task').press('Enter');
  await page.keyboard.press('Escape');
  await confirm(app, 'Cancel');
  // fills the page's storage, so that it can't take another text
  await page.evaluate(() => {
    for (let size = 4_000_000; size > 10; size >>= 1)
      for (let at = 0; at < 2; at++)
        try {
          localStorage.setItem(`filler${size}-${at}`, 'x'.repeat(size));
        } catch {
          // a smaller text may still fit
        }
  });
  await window.getByRole('button', { name: 'Save', exact: true }).click();
  await app.text(`${dialog} .modal-actions`).toContain('Couldn’t save.');
  await expect.poll(() => window.getByLabel('Project brief').inputValue()).toBe('Boxes for the holidays');
  await page.evaluate(() => {
    for (const key of Object.keys(localStorage)) if (key.startsWith('filler')) localStorage.removeItem(key);
  });
  await window.getByRole('button', { name: 'Save', exact: true }).click();
  await app.text(`${dialog} .modal-actions`).toContain('Saved');

  await page.keyboard.press('Escape');
  await page.locator(box).fill('Not sent yet');

  await becomeOwner(app, practiceAccounts[0]!);
  await openScreen(app, 'workroom');
  await app.text('.wr-title').toBe('Ideas for the gift boxes');
  await expect.poll(() => page.locator(box).inputValue()).toBe('Not sent yet');
  window = await library(app, 'Notebook');
  await app.text(`${dialog} .wr-rows`).toContain('Order ribbons');
  await expect.poll(() => window.getByLabel('Project brief').inputValue()).toBe('Boxes for the holidays');
});

test('a request with two places is kept, filled and inserted, and its pack is taken over by the second owner', async () => {
  const app = await inRoom(await sharedApp());
  const { page, computer } = app;
  let window = await library(app, 'Saved requests');
  await window.getByText('New request').click();
  await window.getByLabel('Name', { exact: true }).fill('Label');
  await window.getByLabel('Request').fill('A label for {{cake}} at {{price}}');
  await window.getByRole('button', { name: 'Save request' }).click();
  const pack = join(computer.home, 'requests.json');
  await window.getByText('Import and export').click();
  await window.getByRole('button', { name: 'Export' }).click();
  await saveAs(app, pack);
  await window.getByRole('button', { name: 'Insert', exact: true }).first().click();
  await window.getByLabel('cake', { exact: true }).fill('$& rye');
  await window.getByLabel('price', { exact: true }).fill('24');
  await window.getByRole('button', { name: 'Insert', exact: true }).first().click();
  await window.waitFor({ state: 'detached' });
  await expect.poll(() => page.locator(box).inputValue()).toBe('A label for $& rye at 24');

  await becomeSecondOwner(app);
  await inRoom(app);
  window = await library(app, 'Saved requests');
  await app.text(dialog).toContain('No saved requests yet');
  await window.getByText('Import and export').click();
  const bring = async (content: string | Buffer) => {
    const [chooser] = await Promise.all([
      page.waitForEvent('filechooser'),
      window.getByRole('button', { name: 'Import' }).click(),
    ]);
    await chooser.setFiles({ name: 'pack.json', mimeType: 'application/json', buffer: Buffer.from(content) });
  };
  await bring('{"format":"zevovozo-requests","version":1,"templates":[{"title":"a","text":""}]}');
  await app.text(dialog).toContain('Nothing was added.');
  await bring(readFileSync(pack));
  await window.getByRole('button', { name: 'Add requests' }).click();
  await app.text(`${dialog} .wr-rows`).toContain('A label for {{cake}}');
  await page.keyboard.press('Escape');
});
