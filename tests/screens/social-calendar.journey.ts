import { expect, test } from 'vitest';
import { breadPicture } from '../../practice-platform/social/pictures.ts';
import { holdNext } from '../support/gate.ts';
import { sharedApp, type Journey } from '../support/journey.ts';
import { speak } from '../support/frame.ts';
import { leaveScreen, openScreen, openTab, press, returnToWindow } from '../support/screens.ts';
import { takeClock } from '../support/sidebar.ts';

const SLOW = { timeout: 40_000 };

/** The computer's time zone is Jerusalem and the social hub's is New York, so that mixing them up shows. */
async function openCalendar(language?: 'he') {
  const app = await sharedApp({ env: { TZ: 'Asia/Jerusalem' } });
  await app.qv2.screen.api('PATCH', '/api/content/settings', { timezone: 'America/New_York' });
  if (language) await speak(app, language);
  await openScreen(app, 'social');
  await openTab(app, 'gantt');
  await app.page.locator('.shown .gantt-chip').first().waitFor(SLOW);
  return app;
}

const sheet = ({ page }: Journey) => page.locator('.sheet-cover dialog');
const inSheet = (app: Journey, name: string) => sheet(app).getByRole('button', { name, exact: true });
const row = ({ page }: Journey, network: string) =>
  page.locator('.shown .gantt-row', { has: page.locator(`[aria-label="${network}"]`) });
const newYork = (at: string | number, options: Intl.DateTimeFormatOptions) =>
  new Intl.DateTimeFormat('en-US', { timeZone: 'America/New_York', hourCycle: 'h23', ...options }).format(
    new Date(typeof at === 'string' && !at.endsWith('Z') ? `${at}Z` : at),
  );
const clock = (at: string | number) => newYork(at, { hour: '2-digit', minute: '2-digit' });

const sentTo = ({ platform }: Journey, route: string) =>
  platform.requests(route).map(({ body }) => body as Record<string, unknown>);

type Posts = {
  slots: { id: string; title: string; platform: string; scheduled_at: string; status: string }[];
};
function allPosts() {
  const [start, end] = [-60, 120].map((days) => new Date(Date.now() + days * 86_400_000).toISOString());
  return `/api/content/calendar?start=${start}&end=${end}`;
}
const posts = async (app: Journey, title: string) => {
  const { slots } = (await app.qv2.screen.api('GET', allPosts())) as Posts;
  return slots.filter((slot) => slot.title === title);
};

test('an approved video goes from the tray onto a suggested time, is trimmed, and shows one time everywhere', async () => {
  const app = await openCalendar();
  const { page, platform } = app;
  await press(app, 'Next');
  const suggested = row(app, 'Instagram').locator('.gantt-suggested').first();
  await suggested.waitFor(SLOW);
  const time = await suggested.locator('time').innerText();
  await page.locator('.gantt-tray-card', { hasText: 'Lemon tart' }).dragTo(suggested);
  await expect
    .poll(() => sheet(app).innerText())
    .toContain('From 6 of your posts, the strongest window: Evening');
  await inSheet(app, 'Reel').click();
  await inSheet(app, 'Schedule').click();
  await expect
    .poll(() => sheet(app).innerText(), SLOW)
    .toContain('Instagram takes videos up to 1:30. This one is 1:35.');
  await inSheet(app, 'Trim').click();
  // "Schedule" stays disabled until the preview of the new version has loaded: before that, the app would take the new
  // version for a change by somebody else
  platform.answer('GET /api/content/items/{item}/preview', { delay: 400, times: 1 });
  await inSheet(app, 'Approve version 2').click(SLOW);
  await expect.poll(() => inSheet(app, 'Schedule').isEnabled(), SLOW).toBe(true);
  await inSheet(app, 'Schedule').click();
  await expect.poll(() => sheet(app).count(), SLOW).toBe(0);

  const [post] = await posts(app, 'Lemon tart, start to finish');
  expect(clock(post!.scheduled_at)).toBe(time);
  const chip = page.locator(`.shown [data-slot=${post!.id}]`);
  await expect.poll(() => chip.locator('time').innerText(), SLOW).toBe(time);
  await chip.click();
  await expect.poll(() => sheet(app).innerText()).toMatch(new RegExp(`Scheduled for .*${time}`));
  await inSheet(app, 'Open the content').click();
  await openTab(app, 'posts');
  await app.text('.review-panel .hub-post').toContain(time);
  const { versions } = (await app.qv2.screen.api('GET', '/api/content/items/item-tart')) as {
    versions: { duration_s: number }[];
  };
  expect(versions[1]!.duration_s).toBeLessThan(91);
});

test('a new post outlives a past time, a refused format and a cut upload, and becomes one carousel', async () => {
  const app = await openCalendar();
  const { page, platform } = app;
  await press(app, 'Next');
  const add = row(app, 'Instagram').locator('.gantt-add').last();
  await add.focus();
  await add.press('Enter');
  await sheet(app).getByLabel('Post text').fill('Three from this morning');
  const [chooser] = await Promise.all([
    page.waitForEvent('filechooser'),
    inSheet(app, 'Add photos or a video').click(),
  ]);
  await chooser.setFiles(
    [1, 2, 3].map((seed) => ({
      name: `${seed}.png`,
      mimeType: 'image/png',
      buffer: breadPicture(seed, true),
    })),
  );
  await expect.poll(() => inSheet(app, 'Instagram').getAttribute('aria-pressed')).toBe('true');
  await expect.poll(() => inSheet(app, 'Reel').isDisabled()).toBe(true);
  await expect.poll(() => sheet(app).innerText()).toContain('Instagram does not take a carousel as a');

  const when = sheet(app).getByLabel('When (America/New_York)');
  const wanted = await when.inputValue();
  await when.fill('2024-01-01T10:00');
  await inSheet(app, 'Schedule').click();
  await expect
    .poll(() => sheet(app).innerText())
    .toContain('That time has passed. Pick a time in the future.');
  expect(platform.requests('POST /api/content/items')).toHaveLength(0);
  await when.fill('2027-03-14T02:30');
  await expect
    .poll(() => sheet(app).innerText())
    .toMatch(/this time doesn’t exist. The post goes out Mar 14, 01:30/);
  await when.fill(wanted);

  platform.answer('PUT /api/content/uploads/{upload}', { cut: true, times: 1 });
  // the answer that was set last is given first: the first file arrives, and the second one doesn't
  platform.answer('PUT /api/content/uploads/{upload}', { times: 1 });
  await inSheet(app, 'Schedule').click();
  await expect.poll(() => sheet(app).locator('.failure').innerText(), SLOW).not.toBe('');
  await expect
    .poll(() => sheet(app).locator('.hub-picked').innerText())
    .toMatch(/1\.png[^]*2\.png[^]*3\.png/);
  await expect.poll(() => sheet(app).getByLabel('Post text').inputValue()).toBe('Three from this morning');
  await inSheet(app, 'Schedule').click();
  await expect.poll(() => sheet(app).count(), SLOW).toBe(0);
  expect(platform.requests('POST /api/content/items')).toHaveLength(1);
  expect(sentTo(app, 'PUT /api/content/items/{item}/slides').at(-1)?.version_ids).toHaveLength(3);
  expect(await posts(app, 'Three from this morning')).toHaveLength(1);
});

test('a post moves by mouse to another day and network; a refused move goes back, and what is out stays', async () => {
  const app = await openCalendar();
  const { page, platform } = app;
  await press(app, 'Previous'); // in the previous week, since this one may have no published post yet
  const published = page.locator('.shown .gantt-chip[data-status=published]').first();
  await expect.poll(() => published.getAttribute('draggable')).toBe('false');
  await press(app, 'Today');
  // moves one post to the middle of next week, whatever day it is today
  const { slots } = (await app.qv2.screen.api('GET', allPosts())) as Posts;
  const ahead = slots.find(
    (slot) => slot.platform === 'tiktok' && slot.scheduled_at > new Date().toISOString(),
  )!;
  const day = new Date(Date.now() + 7 * 86_400_000);
  day.setUTCDate(day.getUTCDate() + 3 - ((day.getUTCDay() + 6) % 7));
  await app.qv2.screen.api('PATCH', `/api/content/slots/${ahead.id}`, {
    scheduled_at: `${day.toISOString().slice(0, 10)}T15:00:00Z`,
  });
  await page.locator('#btn-embed-reload').click();
  await press(app, 'Next');
  const chip = row(app, 'TikTok').locator('.gantt-chip[draggable=true]').first();
  await chip.waitFor(SLOW);
  // scrolling during a drag would move the post away from the pointer
  await row(app, 'YouTube').evaluate((node) => node.scrollIntoView({ block: 'center' }));
  const id = (await chip.getAttribute('data-slot'))!;
  const own = page.locator(`.shown [data-slot=${id}]`);
  const time = await own.locator('time').textContent(); // unlike `innerText`, also works out of sight
  const cellOf = (network: string, day: number) => row(app, network).locator('.gantt-cell').nth(day);

  platform.answer('PATCH /api/content/slots/{slot}', {
    ...{ status: 409, body: { detail: 'This account is busy. / החשבון עסוק.' }, times: 1 },
  });
  const before = await own.evaluate((node) =>
    [...node.closest('.gantt-row')!.children].indexOf(node.parentElement!),
  );
  await own.dragTo(cellOf('YouTube', 5));
  await app.text('.gantt-trouble').toContain('This account is busy.');
  await expect
    .poll(() =>
      own.evaluate((node) => [...node.closest('.gantt-row')!.children].indexOf(node.parentElement!)),
    )
    .toBe(before);

  await own.dragTo(cellOf('YouTube', 5));
  await expect.poll(() => cellOf('YouTube', 5).locator(`[data-slot=${id}]`).count(), SLOW).toBe(1);
  await expect.poll(() => own.getAttribute('aria-busy'), SLOW).toBeNull();
  const sent = sentTo(app, 'PATCH /api/content/slots/{slot}').at(-1)!;
  expect(sent).toMatchObject({ platform: 'youtube', account_id: 'social-youtube' });
  expect(clock(String(sent.scheduled_at))).toBe(time);

  const count = platform.requests('PATCH /api/content/slots/{slot}').length;
  await own.dragTo(cellOf('YouTube', 5));
  const label = await page.locator('.gantt-range').innerText();
  // which cells are empty depends on today's date
  const free = row(app, 'LinkedIn').locator('.gantt-cell:not(:has(time))').last();
  await free.scrollIntoViewIfNeeded();
  const box = (await page.locator('.gantt-box').boundingBox())!;
  const empty = (await free.boundingBox())!;
  await page.mouse.move(empty.x + 20, empty.y + empty.height - 30);
  await page.mouse.down();
  await page.mouse.move(empty.x + 20 - box.width / 3, empty.y + empty.height - 30, { steps: 8 });
  await page.mouse.up();
  await app.text('.gantt-range').not.toBe(label);
  expect(platform.requests('PATCH /api/content/slots/{slot}')).toHaveLength(count);
});

test('if the usual account must be reconnected, a post isn’t sent to another brand’s account', async () => {
  const app = await openCalendar();
  const tellLimits = holdNext(app, 'GET /api/content/limits');
  await press(app, 'New post');
  await sheet(app).locator('textarea').fill('Bagels are back');
  // Instagram takes no posts of text alone, so this one has to go to Facebook. The app knows that only once it has read
  // the networks' limits
  await expect.poll(() => inSheet(app, 'Schedule').isDisabled()).toBe(true);
  tellLimits();
  await inSheet(app, 'Schedule').click();
  await expect.poll(() => sheet(app).innerText(), SLOW).toContain('Choose the account to post on.');
  await sheet(app).getByText('The Corner Café').click();
  await inSheet(app, 'Schedule').click();
  await expect.poll(() => sheet(app).count(), SLOW).toBe(0);

  await press(app, 'Schedule a series');
  await sheet(app).getByLabel('Lemon tart').check();
  await sheet(app).getByLabel('Platform').selectOption('facebook');
  await inSheet(app, 'Schedule 1 post').click();
  await expect.poll(() => sheet(app).innerText(), SLOW).toContain('Choose the account to post on.');
  await sheet(app).getByLabel('Date of the first post').fill('2020-02-02');
  await inSheet(app, 'Schedule 1 post').click();
  await expect.poll(() => sheet(app).innerText(), SLOW).toContain('That time has passed.');

  expect(sentTo(app, 'POST /api/content/slots')).toMatchObject([{ account_id: 'social-cafe' }]);
  expect(sentTo(app, 'POST /api/content/slots/series')).toEqual([]);
});

test('by keyboard alone, in Hebrew, a post moves towards what is seen and beyond the edge', async () => {
  const app = await openCalendar('he');
  const { page, platform } = app;
  await page.getByRole('button', { name: 'הבא', exact: true }).click();
  const heads = page.locator('.shown .gantt-column');
  await expect.poll(() => heads.first().innerText()).toContain('א');
  const boxes = await Promise.all([heads.first(), heads.last()].map((head) => head.boundingBox()));
  expect(boxes[0]!.x).toBeGreaterThan(boxes[1]!.x);

  const chip = page.locator('.shown .gantt-chip[draggable=true]').first();
  await chip.waitFor(SLOW);
  const id = (await chip.getAttribute('data-slot'))!;
  const { slots } = (await app.qv2.screen.api(
    'GET',
    `/api/content/calendar?start=${new Date().toISOString()}&end=${new Date(Date.now() + 60 * 86_400_000).toISOString()}`,
  )) as Posts;
  const from = slots.find((slot) => slot.id === id)!.scheduled_at;
  await chip.focus();
  await page.keyboard.press('Space');
  await app.text('p.gantt-told').not.toBe('');
  for (let day = 0; day < 9; day++) await page.keyboard.press('ArrowLeft');
  await expect.poll(() => page.locator('.shown .drop').getAttribute('data-gives')).toBe(clock(from));
  await page.keyboard.press('Enter');
  await expect.poll(() => platform.requests('PATCH /api/content/slots/{slot}').length, SLOW).toBe(1);
  const to = String(sentTo(app, 'PATCH /api/content/slots/{slot}')[0]!.scheduled_at);
  expect(clock(to)).toBe(clock(from));
  expect(Math.round((Date.parse(to) - Date.parse(`${from}Z`)) / 86_400_000)).toBe(9);
  await expect
    .poll(() => page.evaluate(() => (document.activeElement as HTMLElement).dataset.slot), SLOW)
    .toBe(id);

  // the owner moves the post so far away that Escape has to bring back a week that is no longer loaded
  const calendarLoads = () => platform.requests('GET /api/content/calendar').length;
  const before = calendarLoads();
  await page.keyboard.press('Space');
  for (let day = 0; day < 25; day++) await page.keyboard.press('ArrowRight');
  await expect.poll(calendarLoads, SLOW).toBeGreaterThan(before);
  await page.keyboard.press('Escape');
  await expect
    .poll(() => page.evaluate(() => (document.activeElement as HTMLElement).dataset.slot), SLOW)
    .toBe(id);
  expect(platform.requests('PATCH /api/content/slots/{slot}')).toHaveLength(1);

  await page.locator('.gantt-tray-card button').first().focus();
  await page.keyboard.press('Space');
  await page.keyboard.press('ArrowLeft');
  await page.keyboard.press('Enter');
  await expect.poll(() => sheet(app).locator('h2').innerText()).toBe('תזמון פוסט');
});

test('a calendar that stays open overnight marks the new day', async () => {
  const app = await sharedApp();
  const { page, platform } = app;
  await takeClock(app);
  await openScreen(app, 'social', { view: 'gantt' });
  const loads = () => platform.requests('GET /api/content/calendar').length;
  await expect.poll(loads, SLOW).toBe(1);
  await press(app, '2 weeks'); // tomorrow may be in the next week
  await expect.poll(loads, SLOW).toBe(2);
  await page.locator('.shown .gantt-column').nth(13).waitFor();
  const today = page.locator('.shown .gantt-column.today');
  const before = await today.innerText(SLOW);
  await page.clock.fastForward('24:00:00');
  await expect.poll(() => today.innerText()).not.toBe(before);
});

test('posts go out by themselves once that is turned on; a failed one is approved and sent again', async () => {
  const app = await openCalendar();
  const { page, platform } = app;
  await press(app, '2 weeks'); // an hour from now may be in the next week
  const social = await platform.area('social');
  const soon = new Date(Date.now() + 3600_000).toISOString();
  const plan = (item_id: string, network: string, format: string) =>
    app.qv2.screen.api('POST', '/api/content/slots', {
      ...{ item_id, platform: network, format, account_id: '', scheduled_at: soon },
    }) as Promise<{ slot: { id: string } }>;
  const fine = (await plan('item-window', 'instagram', 'post')).slot.id;
  const unready = (await plan('item-oven', 'instagram', 'reel')).slot.id;
  await page.locator('.gantt-autopublish input').click();
  await page.getByRole('button', { name: 'Turn on', exact: true }).click();
  await app.text('.gantt-autopublish').toBe('Auto-publishing on');
  social.moveClock(2 * 3600_000);
  const refresh = () => page.locator('#btn-embed-reload').click();
  const status = (id: string) =>
    expect.poll(async () => {
      await refresh();
      return page.locator(`.shown [data-slot=${id}]`).getAttribute('data-status', { timeout: 5000 });
    }, SLOW);
  await status(fine).toBe('published');
  await status(unready).toBe('failed');

  const open = (id: string) => page.locator(`.shown [data-slot=${id}]`).click();
  await expect
    .poll(async () => {
      await open(fine);
      const text = await sheet(app)
        .getByText('View the live post')
        .waitFor()
        .then(() => sheet(app).innerText());
      await page.keyboard.press('Escape');
      return text;
    }, SLOW)
    .toMatch(/Views[^]*214[^]*Saved this one!/);

  await open(unready);
  await expect
    .poll(() => sheet(app).innerText())
    .toContain('The content was not approved by its time, so it did not go out.');
  const { versions } = (await app.qv2.screen.api('GET', '/api/content/items/item-oven')) as {
    versions: { id: string }[];
  };
  await app.qv2.screen.api('POST', '/api/content/items/item-oven/approve', {
    version_id: versions.at(-1)!.id,
  });
  platform.answer('POST /api/content/slots/{slot}/retry', { lost: true, times: 1 });
  await inSheet(app, 'Try again').click();
  await expect.poll(() => sheet(app).innerText()).toContain('The post is back in the queue and goes out now');
  await page.keyboard.press('Escape');
  await status(unready).toBe('published');
});

test('a new time zone applies to the calendar at once, and WhatsApp updates start only after the right code', async () => {
  const app = await openCalendar();
  const { page, platform } = app;
  await press(app, 'Settings');
  await sheet(app).getByLabel('Time zone').selectOption('Asia/Tokyo');
  await expect.poll(() => sheet(app).innerText()).toContain('Saved');
  await expect.poll(() => page.locator('.gantt-facts').innerText()).toContain('Asia/Tokyo');

  await sheet(app).getByLabel('Time zone').selectOption('UTC');
  await expect.poll(() => page.locator('.gantt-facts').innerText()).toContain('UTC');

  await sheet(app).getByLabel('WhatsApp me when a post fails').click();
  await sheet(app).getByLabel('WhatsApp number').fill('+972 50 123 4567');
  await inSheet(app, 'Send code').click();
  const code = sheet(app).getByLabel('The 6-digit code from WhatsApp');
  await code.fill('000-000');
  await expect.poll(() => code.inputValue()).toBe('000000');
  await inSheet(app, 'Confirm').click();
  await expect.poll(() => sheet(app).innerText()).toContain('This code isn’t right.');
  await code.fill((await platform.area('social')).code());
  await inSheet(app, 'Confirm').click();
  await expect.poll(() => sheet(app).getByLabel('WhatsApp me when a post fails').isChecked()).toBe(true);
  await page.keyboard.press('Escape');
  await leaveScreen(app);
  await openScreen(app, 'social', { view: 'gantt' });
  // the time zone that the owner has chosen for the social hub, which also happens to be that of a new hub
  await app.text('.gantt-facts').toContain('UTC');
});

test('an account is connected in the browser; once the places are taken one is bought, and disconnecting asks first', async () => {
  const app = await openCalendar();
  const { page, platform } = app;
  /** Finishes what the owner does in the browser, once the app has opened the page for it. */
  async function inBrowser(...errand: Parameters<typeof platform.finishErrand>) {
    await expect.poll(() => app.computer.opened().at(-1), SLOW).toContain(`//${errand[0]}.`);
    expect(platform.finishErrand(...errand)).toBe(true);
  }
  await row(app, 'TikTok').getByRole('button', { name: 'Connect TikTok' }).click();
  const connect = (name: string) => sheet(app).locator('.hub-connect', { hasText: name }).click();
  await connect('TikTok');
  await inBrowser('sign-in', 'tiktok', 'Olive on TikTok');
  await returnToWindow(app);
  await expect.poll(() => sheet(app).innerText(), SLOW).toMatch(/Account connected[^]*5 of 5 accounts/);
  await expect
    .poll(() => row(app, 'TikTok').locator('[data-tip="Olive on TikTok"]').count())
    .toBeGreaterThan(0);

  await inSheet(app, 'Add an account slot · $6').click();
  await inBrowser('checkout');
  await returnToWindow(app);
  await expect.poll(() => sheet(app).innerText(), SLOW).toContain('5 of 6 accounts');
  await connect('Instagram');
  await inBrowser('sign-in', 'instagram', 'Second');
  await returnToWindow(app);
  await expect.poll(() => sheet(app).innerText(), SLOW).toContain('6 of 6 accounts');

  const second = sheet(app).locator('.hub-account', { hasText: 'Second' });
  await second.getByRole('button', { name: 'Disconnect' }).click();
  await expect.poll(() => second.innerText()).toContain('Scheduled posts for this account will not go out.');
  expect(platform.requests('POST /api/connections/zernio/disconnect')).toHaveLength(0);
  await second.getByRole('button', { name: 'Disconnect' }).click();
  await expect.poll(() => sheet(app).innerText(), SLOW).toContain('5 of 6 accounts');
  await page.keyboard.press('Escape');
  await expect.poll(() => page.locator('[data-tab=board]').getAttribute('aria-selected')).toBe('true');
});

test('the audience is answered in public, in private and by rules, and no message changes its person', async () => {
  const app = await sharedApp({ env: { TZ: 'Asia/Jerusalem' } });
  const { page, platform } = app;
  const social = await platform.area('social');
  await openScreen(app, 'social');
  await openTab(app, 'inbox');
  const comment = (text: string) => page.locator('tr.hub-comment', { hasText: text });
  const answer = page.locator('.hub-answer-row:not([hidden]) input');
  await comment('What time does the rye').getByRole('button', { name: 'Reply', exact: true }).click();
  await answer.fill('At eight');
  platform.answer('POST /api/content/inbox/comments/reply', { status: 500, times: 1 });
  await answer.press('Enter');
  await expect.poll(() => comment('What time does the rye').locator('.failure').innerText()).not.toBe('');
  await expect.poll(() => answer.inputValue()).toBe('At eight');
  await answer.press('Enter');
  await expect.poll(() => comment('What time does the rye').innerText()).toContain('Replied');
  await comment('איזה יופי').getByRole('button', { name: 'Private reply' }).click();
  await answer.fill('בטח');
  await answer.press('Enter');
  await expect.poll(() => comment('איזה יופי').innerText()).toContain('Replied');
  await comment('How much butter').getByRole('button', { name: 'Hide' }).click();
  await expect.poll(() => comment('How much butter').innerText()).toContain('Hidden');

  await openTab(app, 'messages');
  const talk = (name: string) => page.locator('.hub-talks button', { hasText: name });
  const box = page.locator('.hub-thread textarea');
  await talk('Maya Rosen').click();
  await box.fill('One challah is yours');
  platform.answer('POST /api/content/inbox/conversations/{talk}/messages', { status: 500, times: 1 });
  await box.press('Enter');
  await expect.poll(() => page.locator('.hub-thread .failure').innerText()).not.toBe('');
  await expect.poll(() => box.inputValue()).toBe('One challah is yours');
  const back = page.getByRole('button', { name: 'All conversations' });
  if (await back.isVisible()) await back.click();
  await talk('יעל אברהם').click();
  await expect.poll(() => box.inputValue()).toBe('');
  if (await back.isVisible()) await back.click();
  await talk('Maya Rosen').click();
  await expect.poll(() => box.inputValue()).toBe('One challah is yours');
  await box.press('Enter');
  await expect
    .poll(() => page.locator('.hub-bubble.own').last().innerText())
    .toContain('One challah is yours');
  await expect.poll(() => box.inputValue()).toBe('');

  await openTab(app, 'auto');
  await press(app, 'New rule');
  await sheet(app).getByLabel('A comment with a word').check();
  await sheet(app).getByLabel('Words, separated by commas').fill('price, cost\nhow much');
  await sheet(app).getByLabel('The public reply').fill('Hi {name}, it’s on the menu.');
  await inSheet(app, 'Save').click();
  const rule = page.locator('tr', { hasText: 'Comment with: price, cost, how much' });
  await rule.waitFor(SLOW);
  social.comment('What does it COST?', 'Gal Peretz');
  const reload = () => page.locator('#btn-embed-reload').click();
  await reload();
  await expect.poll(() => rule.locator('[data-heading=Sent]').innerText(), SLOW).toBe('1');
  await rule.getByRole('switch').click();
  await expect.poll(() => rule.getByRole('switch').isChecked(), SLOW).toBe(false);
  social.comment('And the price of two?', 'Noa Katz');
  await reload();
  await expect.poll(() => rule.locator('[data-heading=Sent]').innerText()).toBe('1');

  social.comment('guide!', 'Ruth Alon', 'Why we score');
  await press(app, 'Check now');
  await expect.poll(() => page.locator('.hub-auto').innerText(), SLOW).toMatch(/@Ruth Alon/);
  await expect.poll(() => page.locator('.hub-auto').innerText()).toContain('Comment is older than 7 days');
  await openTab(app, 'comments');
  await expect
    .poll(() => comment('What does it COST?').innerText(), SLOW)
    .toContain('Hi Gal, it’s on the menu.');
});

test('if the settings or the suggestions can’t be read, nothing false is shown', async () => {
  const app = await sharedApp({ env: { TZ: 'Asia/Jerusalem' } });
  const { page, platform } = app;
  const away = platform.answer('GET /api/content/settings', { status: 500 });
  platform.answer('GET /api/content/recommendations', { status: 500 });
  await openScreen(app, 'social');
  await openTab(app, 'gantt');
  await page.locator('.shown .gantt-chip').first().waitFor(SLOW);
  const calendar = page.locator('.gantt');
  await expect.poll(() => calendar.innerText()).toContain('Couldn’t load your settings');
  await expect.poll(() => calendar.innerText()).not.toMatch(/Auto-publishing (is )?off/);
  await expect.poll(() => page.locator('.gantt-autopublish input').isDisabled()).toBe(true);
  away();
  await press(app, 'Try again', '.gantt');
  await app.text('.gantt-autopublish').toBe('Auto-publishing off');
});
