import { expect, test } from 'vitest';
import type { Qv2 } from '../../app/src/shared/channels.ts';
import { teamOrigin } from '../../app/src/shared/own-origin.ts';
import { canvasOf, handOverFeed, withTestCanvas } from '../support/canvas.ts';
import { sharedApp } from '../support/journey.ts';
import { placedPages, resizeWindow } from '../support/placed-pages.ts';
import { signIn } from '../support/plausible-calls.ts';
import { pageAt } from './linked-pages.ts';

const rect = { x: 300, y: 40, width: 800, height: 600 };

async function openWithCanvas() {
  const app = await sharedApp({ env: withTestCanvas() });
  expect(await app.qv2.teamFeedOpen('early')).toBe(false);
  const feeds = await app.listen('onTeamFeed');
  expect(await app.qv2.embedShow('team', rect)).toBe(true);
  return { ...app, feeds, canvas: await canvasOf(app) };
}

test('the canvas reads the open business, hands over its feed, asks for an agent and never leaves itself', async () => {
  const app = await openWithCanvas();
  const { qv2, canvas, platform, feeds } = app;
  const names = () => expect.poll(() => canvas.locator('#agents button').allInnerTexts());
  const opened = await app.page.evaluateHandle(() => {
    const all: string[][] = [];
    (globalThis as unknown as { qv2: Qv2 }).qv2.onTeamOpenAgent((...ids) => void all.push(ids));
    return all;
  });

  await names().toContain('Maya');
  await expect
    .poll(() => canvas.evaluate('[typeof qv2, typeof qvSend, document.cookie]'))
    .toEqual(['undefined', 'undefined', '']);
  await handOverFeed(canvas, 1);
  await canvas.evaluate(`qvDesktop.feed('no record')`);
  await expect
    .poll(feeds)
    .toMatchObject([{}, { title: "What's happening now", items: [{ st: 'live' }] }, {}]);
  expect((await feeds()).at(-1)).toEqual({});

  await canvas.getByRole('button', { name: 'Maya' }).click();
  await canvas.evaluate(`qvDesktop.openAgent('a'.repeat(81)); qvDesktop.openAgent('../a');
    qvDesktop.openAgent('agent-omar', 'two words'); qvDesktop.openAgent('agent-omar', 'c-1')`);
  expect(await qv2.teamFeedOpen('agent-iris:'.padEnd(400, '0'))).toBe(true);
  await expect
    .poll(() => opened.jsonValue())
    .toEqual([
      ['agent-maya', ''],
      ['agent-omar', ''],
      ['agent-omar', 'c-1'],
      ['agent-iris', ''],
    ]);
  await expect.poll(() => canvas.innerText('#pressed')).toHaveLength(300);

  const address = canvas.url();
  for (const link of ['The plan', 'The mill']) await canvas.getByText(link).click({ noWaitAfter: true });
  await expect.poll(app.computer.opened).toHaveLength(2);
  await qv2.embedBrowser();
  await expect
    .poll(app.computer.opened)
    .toEqual([
      `${platform.address}/billing?from=team#plan`,
      'https://mill.example/',
      address.replace(teamOrigin, platform.address),
    ]);
  expect([canvas.url(), await qv2.embedPlaceOf()]).toEqual([address, '/agents-live']);

  await qv2.businessSelect('business-garden');
  await expect
    .poll(() =>
      canvas
        .locator('#agents')
        .innerText()
        .catch(() => ''),
    )
    .toContain('Ruth');
  await names().not.toContain('Maya');

  // the main window can still show private files, which come from the same origin as the live team
  const picture = `${await qv2.screen.mediaReady()}/api/agent-media/shop-window.png`;
  await app.page.evaluate((src) => Object.assign(new Image(), { src }).decode(), picture);

  // when the page cancels a request, the app also ends the request that it has made to the platform for the page
  const waiting = 'GET /api/practice/waiting';
  platform.answer(waiting, { never: true });
  await canvas.evaluate(
    `void fetch('/api/practice/waiting', { signal: (self.stop = new AbortController()).signal }).catch(() => {})`,
  );
  await expect.poll(() => platform.requests(waiting)).toMatchObject([{ open: true, cookie: true }]);
  await canvas.evaluate('stop.abort()');
  await expect.poll(() => platform.requests(waiting)).toMatchObject([{ open: false }]);

  platform.goAway();
  const away = `fetch('/api/agents/operations').then(async (answer) => [answer.status, await answer.json()])`;
  await expect.poll(() => canvas.evaluate(away)).toEqual([502, { detail: 'network' }]);
});

test('the canvas keeps its place and its life until the language changes or the owner signs out', async () => {
  const app = await openWithCanvas();
  const { qv2, canvas } = app;
  const lies = () => expect.poll(() => placedPages(app));
  await lies().toMatchObject([rect]);
  await expect(qv2.embedShow('brain', rect)).rejects.toThrow('Unknown view');
  const wishes = await app.listen('onEmbedReplace');
  await resizeWindow(app, 1200, 760);
  await expect.poll(wishes).not.toEqual([]);

  await canvas.evaluate(`self.kept = true; localStorage.draft = 'rye'`);
  const { embedShow } = app.qv2In('business-bakery');
  await Promise.all([embedShow('team', rect), qv2.embedHide(), qv2.embedPlace({ ...rect, x: -3.4 })]);
  await lies().toEqual([]);
  expect(await qv2.embedBounds()).toMatchObject({ team: { ...rect, x: 0, visible: false } });
  await qv2.setLanguage('en');
  await qv2.zoom('in');
  await qv2.embedShow('team', rect);
  await lies().toMatchObject([{ x: 329, width: 876 }]);
  await expect.poll(() => canvas.evaluate('[kept, Math.round(devicePixelRatio * 100)]')).toEqual([true, 110]);

  await qv2.setLanguage('he');
  await expect.poll(() => canvas.isClosed()).toBe(true);
  await qv2.embedShow('team', rect);
  const inHebrew = await canvasOf(app);
  expect(inHebrew.url()).toMatch(/\?lang=he&desktop_device=[\w-]+&embed=desktop&business=business-bakery$/);

  expect(await Promise.all([qv2.openTeam(), qv2.openTeam()])).toEqual([true, true]);
  await qv2.openTeam();
  const team = await pageAt(
    app,
    inHebrew.url().replace(teamOrigin, app.platform.address).replace('&embed=desktop', ''),
  );
  await expect.poll(() => team.evaluate('typeof qvDesktop')).toBe('undefined');
  expect(app.platform.requests('GET /agents-live')).toMatchObject([{ cookie: true }]);

  await app.signOut();
  await expect.poll(() => [inHebrew.isClosed(), team.isClosed()]).toEqual([true, true]);
  for (const asked of [
    () => qv2.embedShow('team', rect),
    () => qv2.openTeam(),
    () => qv2.screen.mediaReady(),
  ]) {
    await expect(asked()).rejects.toThrow('Sign in again to open this page');
  }
  await signIn(qv2);
  await qv2.embedShow('team', rect);
  await expect.poll(async () => (await canvasOf(app)).evaluate('localStorage.length')).toBe(0);
});
