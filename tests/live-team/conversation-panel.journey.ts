import { expect, test } from 'vitest';
import { holdNext } from '../support/gate.ts';
import { sharedApp } from '../support/journey.ts';
import { card, loaded, openTeamOnSite, toastsOf } from '../support/live-team.ts';

async function openSite() {
  const app = await sharedApp();
  app.platform.addSchool();
  const site = await loaded(await openTeamOnSite(app));
  await card(site, 'agent-school-4').waitFor();
  const press = (name: string) => site.getByRole('button', { name, exact: true }).click();
  return { ...app, site, press, panel: site.locator('#result'), toasts: toastsOf(site) };
}

test('on the site the panel follows a command: its steps, its answer, its files, a stop and an approval', async () => {
  const { site, press, panel, platform } = await openSite();
  const thread = panel.locator('.cv-body');
  const write = async (words: string) => {
    await panel.locator('textarea').fill(words);
    await site.keyboard.press('Enter');
  };
  await card(site, 'agent-school-5').click();
  await site.locator('#cmd textarea').fill('Check the <b>ads</b>');
  await site.keyboard.press('Enter');
  await expect.poll(() => thread.innerText()).toContain('Check the <b>ads</b>');
  await press('Steps so far');
  await panel.locator('.cv-step', { hasText: 'Doing the work' }).waitFor({ timeout: 20_000 });
  await expect.poll(() => thread.innerText(), { timeout: 20_000 }).toContain('I’ve taken care of this');
  await expect.poll(() => thread.locator('.cv-text b').count()).toBe(0);

  const live = panel.locator('.cv-live');
  await live.waitFor({ state: 'hidden', timeout: 20_000 });
  await write('#slow 3000');
  await press('Stop');
  await live.waitFor({ state: 'hidden', timeout: 20_000 });
  expect(platform.requests('POST /api/agents/{agent}/runs/{run}/cancel')).toHaveLength(1);
  await write('#approval');
  await panel.getByRole('button', { name: 'Approve' }).click({ timeout: 20_000 });
  await panel.locator('.cv-need').waitFor({ state: 'detached' });
  expect(platform.requests('POST /api/agents/approvals/{id}/approve')).toHaveLength(1);

  await press('New conversation');
  await expect.poll(() => thread.innerText()).toContain('A new conversation with Paid ads.');
  const goOn = platform.answer('POST /api/agents/{agent}/chat/start', {
    status: 500,
    body: { detail: 'Too busy' },
  });
  await write('And something else');
  await panel.getByRole('alert').getByText("Couldn't send: Too busy").waitFor();
  await expect.poll(() => panel.locator('textarea').inputValue()).toBe('And something else');
  goOn();
  await write('And something else');
  await panel.getByRole('button', { name: 'Conversations', exact: true }).click({ timeout: 20_000 });
  await panel.locator('.cv-list button', { hasText: 'Check the' }).click();
  await expect.poll(() => thread.innerText()).toContain('I’ve taken care of this');
  await site.keyboard.press('Escape');
  await panel.waitFor({ state: 'hidden' });

  await press('Map');
  const node = site.locator('.node[data-key="a:agent-school-4"]');
  await node.click();
  await site.locator('#cmd textarea').fill('#slow 3000');
  await site.keyboard.press('Enter');
  const roomBetween = async () => {
    const [card, beside] = [await node.boundingBox(), await panel.boundingBox()];
    return card && beside ? beside.x - card.x - card.width : -1;
  };
  await expect.poll(roomBetween).toBeGreaterThan(0);
}, 90_000);

test('messages that are accepted late stay in their conversations, also if their words are the same', async () => {
  const { site, press, panel, platform } = await openSite();
  const start = 'POST /api/agents/{agent}/chat/start';
  const thread = panel.locator('.cv-body');
  const openTalk = async (title: string) => {
    await press('Conversations');
    await panel.locator('.cv-list button', { hasText: title }).click();
    await expect.poll(() => thread.innerText()).toContain(title);
  };
  const write = async (words: string) => {
    await panel.locator('textarea').fill(words);
    await site.keyboard.press('Enter');
  };
  const conversations = () => platform.requests(start).map(({ body }) => Object(body).conversation_id);
  const opened = async () =>
    new URLSearchParams((await panel.locator('footer a').getAttribute('href'))?.split('?')[1]).get('conv');
  await card(site, 'agent-school-5').click();
  await site.locator('#cmd textarea').fill('The first talk');
  await site.keyboard.press('Enter');
  await expect.poll(() => thread.innerText(), { timeout: 20_000 }).toContain('I’ve taken care of this');

  await press('New conversation');
  const accept = holdNext({ platform }, start);
  await write('Go on');
  await write('And then that');
  await openTalk('The first talk');
  const first = await opened();
  await write('Go on');
  accept();
  await expect.poll(conversations).toHaveLength(4);
  const [, , second, last] = conversations();
  expect([typeof second, last]).toEqual(['string', first]);
  expect(second).not.toBe(first);
  await expect.poll(() => thread.innerText()).toContain('Go on');
  await expect.poll(opened).toBe(first);

  const acceptLast = holdNext({ platform }, start);
  await write('One more');
  await openTalk('Go on');
  await expect.poll(() => thread.innerText()).not.toContain('One more');
  await openTalk('The first talk');
  await expect.poll(() => thread.innerText()).toContain('One more');
  acceptLast();
}, 90_000);

test('a page that is reloaded while it sends gives back only the text that didn’t arrive', async () => {
  const { site, platform } = await openSite();
  const start = 'POST /api/agents/{agent}/chat/start';
  const box = site.locator('#cmd textarea');
  const sendAndReload = async (agent: string, words: string, answer?: { cut: true }) => {
    const goOn = holdNext({ platform }, start, answer);
    const before = platform.requests(start).length;
    await card(site, agent).click();
    await box.fill(words);
    await site.keyboard.press('Enter');
    await expect.poll(() => platform.requests(start).length).toBe(before + 1);
    await Promise.all([site.waitForEvent('load'), site.evaluate('void setTimeout(() => location.reload())')]);
    goOn();
    await loaded(site);
    await card(site, agent).click();
  };
  await sendAndReload('agent-school-5', 'Order the flour');
  await expect.poll(() => box.inputValue()).toBe('');
  await sendAndReload('agent-school-4', 'Order the rye', { cut: true });
  await expect.poll(() => box.inputValue(), { timeout: 30_000 }).toBe('Order the rye');
}, 90_000);
