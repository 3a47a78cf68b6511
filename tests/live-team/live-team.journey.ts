import { expect, test } from 'vitest';
import { openAgent } from '../support/chat.ts';
import { speak } from '../support/frame.ts';
import { holdNext } from '../support/gate.ts';
import { sharedApp, type Journey } from '../support/journey.ts';
import {
  card,
  director,
  dispatch,
  fromMenu,
  loaded,
  openLiveTeam,
  openPalette,
  openSchool,
  openTeamOnSite,
} from '../support/live-team.ts';
import { switchTo } from '../support/sidebar.ts';

async function openBoard() {
  const app = await sharedApp();
  await openSchool(app);
  return { ...app, canvas: await openLiveTeam(app) };
}

/**
 * The live team's requests for delegations, the work that agents have handed to each other. Leaves out the first
 * `since` requests to "/api/agents/{list}", whichever list they asked for.
 */
const asked = ({ platform }: Journey, since: number) =>
  platform
    .requests('GET /api/agents/{list}')
    .slice(since)
    .filter(({ path }) => /delegations$/.test(path));

test('the whole team is there; commands go out by keys alone, run step by step and end with an answer', async () => {
  const app = await openBoard();
  const { canvas, page, text } = app;
  await expect.poll(() => canvas.locator('#totals').innerText()).toContain('24 agents · 0 working now');
  await expect
    .poll(() => canvas.locator('.w-dept h3').allInnerTexts())
    .toEqual(expect.arrayContaining(['Marketing', 'Sales', 'Students', 'Finance']));
  await card(canvas, 'agent-school-4').click();
  await text('#chat-title').toContain('Mira Stone');

  await openPalette(canvas);
  await dispatch(canvas, 'follow', 'Call everybody back');
  await dispatch(canvas, 'enroll', '#fail');
  await dispatch(canvas, 'social', '#ask');
  await expect.poll(() => canvas.locator('.pal footer [role=status]').innerText()).toContain('Who is next?');
  await canvas.keyboard.press('Escape');
  await expect.poll(() => card(canvas, 'agent-school-9').getAttribute('class')).toContain('s-failed');
  await expect.poll(() => card(canvas, 'agent-school-3').getAttribute('class')).toContain('s-input');
  await expect.poll(() => page.locator('.team-feed-item').count()).toBeGreaterThan(2);

  const answer = card(canvas, 'agent-school-8').locator('.ans');
  await answer.click();
  await text('#chat-title').toContain('Omer Dayan');
  await expect.poll(() => page.locator('#messages').innerText()).toContain('Call everybody back');
  await page.locator('.team-feed-item.s-fail', { hasText: '#fail' }).click();
  await text('#chat-title').toContain('Kim Park');

  await switchTo(app, 'Levi Garden Design');
  await expect
    .poll(() =>
      canvas
        .locator('.wc')
        .allInnerTexts()
        .catch(() => []),
    )
    .toHaveLength(2);
  await expect.poll(() => page.locator('.team-feed').innerText()).not.toContain('Omer');
});

test('when an agent delegates its task, the helpers appear on the map, show their progress and leave again', async () => {
  const { canvas } = await openBoard();
  await canvas.getByRole('button', { name: 'Map' }).click();
  const places = () =>
    canvas
      .locator('.node:not([data-key^="e:"])')
      .evaluateAll((nodes) =>
        Object.fromEntries(nodes.map(({ dataset, style }) => [dataset['key'], style.transform])),
      );
  await canvas.locator('.node').first().waitFor();
  const before = await places();

  await openPalette(canvas);
  await dispatch(canvas, 'managing', '#team 6');
  await canvas.keyboard.press('Escape');
  const lead = canvas.locator(`.node[data-key="a:${director}"]`);
  await canvas.locator('.node[data-key^="e:"]', { hasText: 'Market scan' }).waitFor();
  await expect.poll(() => canvas.locator('.st-hot').count()).toBeGreaterThan(1);
  await expect.poll(() => lead.innerText()).toMatch(/[12] of 3 done/);
  await lead.locator('.ans').waitFor({ timeout: 30_000 });
  await expect.poll(() => canvas.locator('.node[data-key^="e:"]').count(), { timeout: 20_000 }).toBe(0);
  await expect.poll(places).toEqual(before);
}, 90_000);

test('while hidden, the live team reads nothing; after an outage it reconnects with all cards in place', async () => {
  const app = await openBoard();
  const { canvas, platform, page, qv2 } = app;
  await openPalette(canvas);
  await dispatch(canvas, 'managing', '#team 2');
  await canvas.keyboard.press('Escape');
  await qv2.embedHide();
  await expect.poll(() => canvas.evaluate('document.hidden')).toBe(true);
  await page.waitForTimeout(500); // requests already made are answered by then
  const since = platform.requests('GET /api/agents/{list}').length;
  await page.waitForTimeout(5000);
  expect(asked(app, since)).toEqual([]);
  await qv2.embedShow('team');
  await expect.poll(() => card(canvas, director).innerText(), { timeout: 20_000 }).toContain('Answer');

  const comeBack = platform.goAway();
  await expect.poll(() => canvas.locator('.net').innerText(), { timeout: 15_000 }).toBe('Reconnecting');
  await expect.poll(() => canvas.locator('.wc').count()).toBeGreaterThan(10);
  comeBack();
  await expect.poll(() => canvas.locator('.net').innerText(), { timeout: 15_000 }).toBe('Live');
  expect(await app.computer.opened()).toEqual([]);
}, 90_000);

test('a refused command stays in its box, and a paused agent can be activated there', async () => {
  const { canvas, platform, page } = await openBoard();
  platform.answer('POST /api/agents/{agent}/chat/start', {
    status: 402,
    body: { detail: 'No credits left' },
    times: 1,
  });
  await openPalette(canvas);
  await dispatch(canvas, 'collections', 'Remind them');
  await expect.poll(() => canvas.locator('#toasts').innerText()).toContain("Couldn't send: No credits left");
  await canvas.locator('.pal[open] textarea').fill('collections');
  await canvas.keyboard.press('Enter');
  await expect.poll(() => canvas.locator('.pal textarea').inputValue()).toBe('Remind them');
  const forSignOut = () => page.evaluate(`localStorage['typed:work|team'] ?? ''`);
  await expect.poll(forSignOut).toContain('Live team');

  await canvas.keyboard.press('Escape');
  await canvas.locator('.pal textarea').fill('mentoring');
  await canvas.keyboard.press('Enter');
  await canvas.getByRole('switch').click();
  await expect.poll(() => canvas.locator('#cmd textarea').isEnabled()).toBe(true);
  await expect.poll(() => card(canvas, 'agent-school-12').getAttribute('class')).not.toContain('s-off');
});

test('a command opens its conversation when it is accepted, unless the owner has gone on to another one', async () => {
  const app = await openBoard();
  const { canvas, page, platform, text } = app;
  const command = async (agentId: string) => {
    await fromMenu(canvas, agentId, 'New task for this agent');
    await canvas.locator('#cmd textarea').fill('#slow 1');
    await canvas.keyboard.press('Enter');
  };
  await command('agent-school-9');
  await text('#chat-title').toContain('Kim Park');

  const start = 'POST /api/agents/{agent}/chat/start';
  const accept = holdNext(app, start);
  await command('agent-school-4');
  await expect.poll(() => platform.requests(start)).toHaveLength(2);
  await canvas.evaluate(() => void dispatchEvent(new Event('blur'))); // as a real press in the chat does
  await openAgent(app, 'agent-school-8');
  await page.locator('#input').click();
  await page.keyboard.type('For Omer');
  accept();
  await card(canvas, 'agent-school-4').locator('.ans').waitFor({ timeout: 20_000 });
  await text('#chat-title').toContain('Omer Dayan');
  await expect.poll(() => page.locator('#input').inputValue()).toBe('For Omer');
});

test('a card moved by hand makes an arrangement that stands after a reload', async () => {
  const { canvas, qv2 } = await openBoard();
  const first = card(canvas, director);
  await first.hover();
  const boxOf = async () => (await first.boundingBox())!;
  let before = await boxOf();
  async function isStill() {
    const last = before;
    await canvas.waitForTimeout(100);
    before = await boxOf();
    return before.x === last.x && before.y === last.y;
  }
  await expect.poll(isStill).toBe(true);
  await canvas.mouse.move(before.x + 40, before.y + 90);
  await canvas.mouse.down();
  await canvas.mouse.move(before.x + 120, before.y + 130, { steps: 6 });
  await canvas.mouse.up();
  await expect
    .poll(() => canvas.getByRole('button', { name: 'My layout' }).getAttribute('aria-pressed'))
    .toBe('true');
  const moved = await boxOf();
  expect([moved.x - before.x, moved.y - before.y].map(Math.round)).toEqual([80, 40]);
  const placeOf = () =>
    first.evaluate((element) => {
      const { offsetLeft, offsetTop, offsetWidth } = element as HTMLElement;
      return [offsetLeft, offsetTop, offsetWidth];
    });
  const place = await placeOf();
  await canvas.evaluate('self.isOld = true');
  await qv2.embedReload();
  await expect.poll(() => canvas.evaluate('self.isOld').catch(() => true)).toBe(undefined);
  await loaded(canvas);
  await first.waitFor();
  await expect.poll(() => placeOf()).toEqual(place);
});

test('on the site: sign-in and back, a command box beside a free agent, a demo that sends nothing and a played file', async () => {
  const app = await sharedApp();
  app.platform.addSchool();
  const site = await loaded(await openTeamOnSite(app));
  await card(site, 'agent-school-4').click();
  await site.locator('#cmd .acts-list button').first().waitFor();
  await site.locator('#cmd textarea').fill('Write the newsletter');
  await site.keyboard.press('Enter');
  await card(site, 'agent-school-4').locator('.ans').waitFor({ timeout: 30_000 });
  // not `innerText`, which is empty while a panel covers the feed
  await expect.poll(() => site.locator('#feedList').textContent()).toContain('Write the newsletter');

  const writes = () =>
    app.platform.requests().filter(({ method, path }) => method !== 'GET' && /agents\//.test(path));
  const before = writes().length;
  const demo = await loaded(await openTeamOnSite(app, { demo: '1' }));
  await demo.getByText('Waiting on team').first().waitFor({ timeout: 20_000 });
  await demo.getByRole('button', { name: 'Replay' }).click();
  await expect.poll(() => demo.locator('#totals').innerText()).toContain('0 working now');
  expect(writes()).toHaveLength(before);

  const calls = () =>
    app.platform.requests('* /api/{rest*}').filter(({ businessId }) => businessId === 'business-school');
  const played = await loaded(await openTeamOnSite(app, { fixture: 'school.json' }));
  const known = calls().length;
  await expect.poll(() => played.locator('#totals').innerText()).toContain('3 working now');
  expect(calls()).toHaveLength(known);
}, 90_000);

test('parts that are prepared before they open also use the owner’s language', async () => {
  const app = await sharedApp();
  await openSchool(app);
  await speak(app, 'de');
  const canvas = await openLiveTeam(app);
  await fromMenu(canvas, 'agent-school-4', 'Neue Aufgabe für diesen Agenten');
  const box = canvas.locator('#cmd');
  for (const name of ['Agenteneinstellungen', 'Datei anhängen', 'Auf WhatsApp fortsetzen'])
    await box.getByRole('button', { name }).waitFor();
});
