import { expect, test } from 'vitest';
import { readyConversations } from '../../practice-platform/conversations/ready-conversations.ts';
import { openAgent, write } from '../support/chat.ts';
import { sharedApp, type Journey } from '../support/journey.ts';
import { openWritten } from '../support/written-conversation.ts';

const storedRows = '#messages [data-message-id]';
const { of120, of600, superseded } = readyConversations;

const rowCount = ({ page }: Journey) => expect.poll(() => page.locator(storedRows).count());
const topOf = async ({ page }: Journey, text: string) =>
  (await page.locator('#messages').getByText(text).first().boundingBox())?.y;
const distanceFromEnd = ({ page }: Journey) =>
  page.locator('#messages').evaluate((pane) => pane.scrollHeight - pane.scrollTop - pane.clientHeight);

test('a long conversation opens at its end, and loading earlier messages doesn’t move the line being read', async () => {
  const app = await sharedApp();
  const { page, platform } = app;
  const earlier = page.locator('.earlier-control');
  await openAgent(app, of600.agentId);
  await rowCount(app).toBe(120);
  await expect.poll(() => distanceFromEnd(app)).toBeLessThan(1);

  platform.answer('GET /api/agents/{agent}/conversations/{id}/messages/page', { status: 500, times: 1 });
  await earlier.click();
  await app.text('#activity').toContain('is having trouble');

  for (const oldest of [481, 421]) {
    await earlier.scrollIntoViewIfNeeded();
    const before = await topOf(app, `Question ${oldest}:`);
    await earlier.click();
    await rowCount(app).toBe(661 - oldest);
    await expect.poll(() => topOf(app, `Question ${oldest}:`)).toBe(before);
  }

  // the rows on screen stay when a run ends, also those that are no longer among the newest 120
  const rows = (await page.locator(storedRows).elementHandles()).slice(-120);
  await write(app, 'And today?');
  await page.locator(storedRows, { hasText: 'And today?' }).waitFor();
  await expect.poll(() => page.locator('#messages .msg:not([data-message-id])').count()).toBe(0);
  await expect.poll(() => page.evaluate((rows) => rows.every((row) => row.isConnected), rows)).toBe(true);

  await openAgent(app, of600.agentId);
  await rowCount(app).toBe(120);
});

test('messages far out of sight leave the page, and are unchanged when the reader scrolls back', async () => {
  const app = await sharedApp();
  const { page } = app;
  const pane = page.locator('#messages');
  await openAgent(app, of600.agentId);
  for (const oldest of [421, 361, 301, 241]) {
    await page.locator('.earlier-control').click();
    await page.locator(`[data-message-id$="-${oldest}"]`).waitFor();
  }
  const answer = page.locator('[data-message-id$="-248"]');
  await answer.locator('summary').click();
  await page.locator('#input').focus();
  const before = [await answer.boundingBox(), await pane.evaluate((pane) => pane.scrollTop)] as const;

  await page.locator('.jump-end').click();
  await answer.waitFor({ state: 'detached' });
  await expect.poll(() => page.locator(storedRows).count()).toBeLessThan(200);
  await pane.evaluate((pane, top) => (pane.scrollTop = top), before[1]);
  await answer.getByText('Team effort').waitFor();
  expect(await answer.boundingBox()).toEqual(before[0]);

  // the row where a selection begins stays in the page, and copying takes everything up to the selection's end
  await answer.locator('.body').click({ position: { x: 4, y: 8 } });
  await page.locator('.jump-end').click();
  await page.locator('[data-message-id$="-400"]').waitFor({ state: 'detached' });
  await page.locator('[data-message-id$="-600"] .body').click({ modifiers: ['Shift'] });
  // waits until the page listens, since the keys could arrive before that
  const heard = await page.evaluateHandle(() => ({
    copied: new Promise<string>((resolve) => addEventListener('copy', () => resolve(String(getSelection())))),
  }));
  await page.keyboard.press('ControlOrMeta+c');
  expect((await heard.evaluate(({ copied }) => copied)).match(/(Question|Answer) \d+:/g)).toHaveLength(
    600 - 247,
  );
});

test('a hit of the search opens at its message, also when that stands on an earlier page', async () => {
  const app = await sharedApp();
  const { page } = app;
  await openAgent(app, of600.agentId);
  for (const words of ['Question 301:', 'Answer 598:']) {
    await page.locator('#btn-conversations').click();
    await page.locator('#conv-search').fill(words);
    await page.locator('.conv-hit').click();
    const found = page.locator('#messages .msg:focus', { hasText: words });
    await found.waitFor();
    const [message, pane] = [(await found.boundingBox())!, (await page.locator('#messages').boundingBox())!];
    expect(message.y).toBeGreaterThanOrEqual(pane.y);
    expect(message.y).toBeLessThan(pane.y + pane.height);
    // the found message stays in its place while the app measures rows that are out of sight
    await page.waitForTimeout(700);
    expect(await found.boundingBox()).toEqual(message);
  }
});

test('a superseded note is hidden, and earlier messages can still be loaded', async () => {
  const app = await sharedApp();
  const { page } = app;
  await openAgent(app, superseded.agentId);
  await page.locator('#btn-conversations').click();
  await page.locator('#conv-list').getByText(superseded.title).click();
  await rowCount(app).toBe(119);

  await page.locator('.earlier-control').click();
  await rowCount(app).toBe(150);
  await page.locator('.earlier-control').waitFor({ state: 'hidden' });
});

test('a growing reply doesn’t move a reader who scrolled up, and a button leads back to the end', async () => {
  const app = await sharedApp();
  const { page } = app;
  await openAgent(app, of120.agentId);
  await rowCount(app).toBe(120);
  await write(app, '#long');
  const heading = await page.locator('.msg.pending').getByText('Week 1', { exact: true }).elementHandle();
  await page.locator('.msg.pending .code-block').nth(2).waitFor();

  await page.locator('#messages').hover();
  // still so near the end that the list would follow new text, if the owner hadn't scrolled up
  await page.mouse.wheel(0, -30);
  await page.locator('.jump-end').waitFor();
  await heading!.scrollIntoViewIfNeeded();
  await heading!.selectText();
  const before = await heading!.boundingBox();

  await rowCount(app).toBe(122);
  await expect.poll(() => heading!.boundingBox()).toEqual(before);
  await expect.poll(() => page.evaluate(() => String(getSelection()).trim())).toBe('Week 1');

  await page.locator('.jump-end.has-new').click();
  await expect.poll(() => distanceFromEnd(app)).toBeLessThan(1);
  await page.locator('.jump-end').waitFor({ state: 'hidden' });
});

test('after a resize, the line being read in a long conversation stays in place, and a screen reader still says the answer', async () => {
  const app = await sharedApp();
  const { page } = app;
  const line = 'It was a good day, and the rye bread sold out before noon. ';
  await openWritten(
    app,
    Array.from({ length: 120 }, (_, at) => `Row ${at}. ${line.repeat(1 + (at % 7) * 3)}`),
  );
  await page.waitForTimeout(700); // by now the app has measured the rows
  await page.getByText('Row 60.').evaluate((row) => row.scrollIntoView({ block: 'center' }));
  await page.locator('.jump-end').waitFor();
  await page.setViewportSize({ width: 900, height: 800 });
  await page.waitForTimeout(150);
  const before = await topOf(app, 'Row 60.');
  await page.waitForTimeout(1000);
  expect(await topOf(app, 'Row 60.')).toBe(before);
  await page.setViewportSize({ width: 1440, height: 900 });

  await openAgent(app, of600.agentId);
  await page.evaluate(() => {
    document.ariaNotify = (words) => (document.body.dataset.heard = words);
  });
  await write(app, '#slow 3');
  await page.locator('.msg.pending').waitFor();
  await page.locator('#messages').hover();
  await page.mouse.wheel(0, -9000);
  await expect.poll(() => page.evaluate(() => document.body.dataset.heard)).toContain('Piece 3.');
});

test('replies show what they say, run nothing, and open links outside the window', async () => {
  const app = await sharedApp();
  const { page } = app;
  const address = page.url();
  const fetched: { url: string; referrer?: string }[] = [];
  await page.route('https://h.example/**', (route) => {
    fetched.push({ url: route.request().url(), referrer: route.request().headers()['referer'] });
    return route.abort();
  });
  const html = '<img src=x onerror="location=name"><script>document.title="run"</script> &lt;b&gt;';
  await openWritten(app, [
    { role: 'user', content: `${html} **plain**` },
    html,
    '![[a](https://h.example/none) b](https://c/onerror=location=name)',
    '[order](https://bakery.example/a"onclick="x) [script](javascript:alert(1)) ![old](http://h.example/a.png)',
  ]);

  await app
    .texts('#messages .body')
    .toEqual([
      `${html} **plain**`,
      html,
      '[a b](https://c/onerror=location=name)',
      'order [script](javascript:alert(1)) ![old](http://h.example/a.png)',
    ]);
  await expect.poll(() => page.locator('#messages :is(script, [onerror], [onclick])').count()).toBe(0);
  await expect.poll(() => fetched).toEqual([{ url: 'https://h.example/none', referrer: undefined }]);

  await page.getByRole('link', { name: 'order' }).click({ modifiers: ['ControlOrMeta'] });
  await page.getByRole('link', { name: 'order' }).click({ button: 'middle' });
  const opened = expect.stringContaining('https://bakery.example/a');
  await expect.poll(app.computer.opened).toEqual([opened, opened]);
  expect(page.url()).toBe(address);
});

test('a link that cannot open says so, and the notice does not move the text', async () => {
  const app = await sharedApp();
  const filler = 'A line.\n'.repeat(60);
  await openWritten(app, [`${filler}[broken](https://[none)\n${filler}`]);
  const link = app.page.getByRole('link', { name: 'broken' });
  await link.evaluate((link) => link.scrollIntoView({ block: 'center' }));
  await app.page.locator('.jump-end').waitFor();
  const before = await topOf(app, 'broken');

  await link.click();
  await app.text('#notice-bar').toContain('Couldn’t open the link');
  await expect.poll(() => topOf(app, 'broken')).toBe(before);
});

test('a Hebrew reply reads line by line, with its code left to right', async () => {
  const app = await sharedApp();
  const { page } = app;
  await openWritten(app, [
    'מריצים `npm run the weekly report now` בתיקייה של הפרויקט.\n```\nls -l\n```\nThe result is in shekels.\nDana Levi\nReport מוכן לשליחה ללקוח',
  ]);
  const directions = () =>
    page
      .locator('#messages :is(.md-line, pre)')
      .evaluateAll((lines) => lines.map((line) => getComputedStyle(line).direction));
  await expect.poll(() => directions()).toEqual(['rtl', 'ltr', 'ltr', 'rtl', 'rtl']);

  await page.locator('#lang-select').selectOption('he', { force: true });
  await page.locator('html[dir=rtl]').waitFor();
  await expect.poll(() => directions()).toEqual(['rtl', 'ltr', 'ltr', 'rtl', 'rtl']);
});

test('a suggestion for a new chat and “Edit and resend” fill the message box, and send nothing', async () => {
  const app = await sharedApp();
  const { page, platform } = app;
  const box = page.locator('#input');
  await openAgent(app, of120.agentId);
  await page.locator('#btn-new-chat').click();
  await page.getByRole('button', { name: 'Prepare for a meeting' }).click();
  await expect.poll(() => box.inputValue()).toContain('my next meeting');
  expect(platform.requests('POST /api/agents/{agent}/chat/start')).toEqual([]);

  await write(app, '#slow');
  await page.locator('.start').waitFor({ state: 'detached' });
  await box.fill('Typed since ');
  await page.getByRole('button', { name: 'Edit and resend' }).click();
  await expect.poll(() => box.inputValue()).toBe('Typed since\n\n#slow');
});
