import { expect, test } from 'vitest';
import { gate } from '../support/gate.ts';
import { sharedApp, type Journey } from '../support/journey.ts';
import { card, dispatch, openLiveTeam, openPalette, openSchool, toastsOf } from '../support/live-team.ts';

async function openBoard(before = (_app: Journey) => {}) {
  const app = await sharedApp();
  await openSchool(app);
  before(app);
  const canvas = await openLiveTeam(app);
  await card(canvas, 'agent-school-4').waitFor();
  const press = (name: string) => canvas.getByRole('button', { name, exact: true }).click();
  return { ...app, canvas, press, toasts: toastsOf(canvas) };
}

test('what waits is counted and listed; a double click decides once, and a read answer stays read after a restart', async () => {
  const { canvas, platform, page, text, qv2 } = await openBoard();
  const agentId = 'agent-school-5';
  platform.addWaiting({ type: 'approval', agentId, text: 'Raise the budget to 90 a day' });
  platform.addWaiting({ type: 'approval', agentId, text: 'Pay the agency' });
  const more = { action: { tool: 'zevovozo.action_plan.run' } };
  platform.addWaiting({ type: 'approval', agentId, text: 'Run the spring plan', more });
  await openPalette(canvas);
  await dispatch(canvas, 'social', '#ask');
  await dispatch(canvas, 'email', 'How is the newsletter?');
  await canvas.keyboard.press('Escape');
  const button = canvas.locator('.wait-btn');
  const rows = canvas.locator('.wait-row:not([inert])');
  await expect.poll(() => button.getAttribute('aria-label'), { timeout: 30_000 }).toMatch(/\(\d\)/);
  await button.click();
  const unread = rows.filter({ hasText: 'How is the newsletter?' });
  await unread.waitFor({ timeout: 30_000 });
  for (const words of [
    'Waiting for your answer',
    'Your request stopped',
    'Credits ran out',
    'Decide in the agents screen',
  ])
    await rows.filter({ hasText: words }).waitFor();

  const approve = canvas.locator('.wait-row.ap').first().getByRole('button', { name: 'Approve' });
  const approvals = await rows.filter({ hasText: /Raise the budget|Pay the agency/ }).count();
  await approve.click();
  await expect
    .poll(() => rows.filter({ hasText: /Raise the budget|Pay the agency/ }).count())
    .toBe(approvals - 1);
  // the row of the decided approval keeps its place, so that the second click of a double click doesn't decide another
  await expect.poll(() => canvas.locator('.wait-row[inert]').count()).toBe(1);
  await canvas.mouse.down({ clickCount: 2 });
  await canvas.mouse.up({ clickCount: 2 });
  await canvas.waitForTimeout(500);
  expect(platform.requests('POST /api/agents/approvals/{id}/approve')).toHaveLength(1);
  const contract = rows.filter({ hasText: 'Check the contract' });
  await expect
    .poll(
      async () => {
        // on a busy machine the question may close between the two clicks
        const act = contract.getByRole('button', { name: /^(Not needed|Remove it\?)$/ });
        await act.click({ timeout: 2000 }).catch(() => {});
        return contract.count();
      },
      { timeout: 30_000, interval: 500 },
    )
    .toBe(0);

  await unread.getByRole('button', { name: 'View' }).click();
  await text('#chat-title').toContain('Mira Stone');
  await expect.poll(() => page.locator('#messages').innerText()).toContain('How is the newsletter?');
  await qv2.embedReload();
  await card(canvas, 'agent-school-4').waitFor();
  await canvas.waitForTimeout(5000); // by now the live team's page has looked for unread answers
  await button.click();
  await rows.first().waitFor();
  await expect.poll(() => unread.count()).toBe(0);
}, 90_000);

test('all decisions made during slow answers are sent, even if the page closes', async () => {
  const { opened, open } = gate();
  let takeBack = () => {};
  const { canvas, platform, qv2 } = await openBoard(({ platform }) => {
    const answer = { until: opened, body: { approvals: [] } };
    takeBack = platform.answer('GET /api/agents/approvals', answer);
  });
  const approve = 'POST /api/agents/approvals/{id}/approve';
  const orders = [1, 2, 3, 4, 5, 6].map((day) => `Order bread for day ${day}`);
  for (const text of orders) platform.addWaiting({ type: 'approval', agentId: 'agent-school-5', text });
  platform.answer(approve, { delay: 6000 });
  const row = (text: string) => canvas.locator('.wait-row', { hasText: text });
  await canvas.locator('.wait-btn').click();
  takeBack();
  open(); // the first read is answered as of its beginning, when nothing was waiting
  await row(orders[5]!).waitFor({ timeout: 30_000 });
  for (const text of orders) await row(text).getByRole('button', { name: 'Approve' }).click();
  await qv2.embedReload();
  await expect.poll(() => platform.requests(approve).length).toBe(orders.length);
});

test('one task goes to a department and to agents chosen with Ctrl; whom it didn’t reach stays chosen with it', async () => {
  const { canvas, platform, press, toasts } = await openBoard();
  const sent = () => platform.requests('POST /api/agents/{agent}/chat/start');
  await canvas
    .locator('.w-dept', { hasText: 'Sales' })
    .getByRole('button', { name: 'A task for the whole department' })
    .click();
  await canvas.getByText('3 agents selected').waitFor();
  await card(canvas, 'agent-school-4').click({ modifiers: ['Control'] });
  platform.answer('POST /api/agents/{agent}/chat/start', {
    status: 402,
    body: { detail: 'No credits' },
    times: 1,
  });
  await canvas.locator('.group-bar textarea').fill('Write one line about your week');
  await canvas.keyboard.press('Enter');
  await expect.poll(toasts).toContain("Sent to 3 of 4 agents. Couldn't send: No credits");
  await canvas.getByText('One agent selected').waitFor();
  await canvas.keyboard.press('Enter');
  await expect.poll(toasts).toContain('Sent to one agent');
  const [, ...accepted] = sent();
  expect(accepted.every(({ body }) => !Object(body).conversation_id)).toBe(true);
  expect(sent()).toHaveLength(5);

  for (const one of await canvas.locator('.wc').all()) await one.click({ modifiers: ['Control'] });
  await canvas.locator('.group-bar textarea').fill('And now everybody');
  await canvas.keyboard.press('Enter');
  await expect.poll(toasts, { timeout: 30_000 }).toMatch(/Sent to \d+ agents/);
  const reached = sent()
    .slice(5)
    .map(({ path }) => path);
  expect(new Set(reached).size).toBe(reached.length);
  await expect.poll(() => canvas.locator('.net').innerText()).toBe('Live');
  await press('Map');
}, 180_000);

test('the first "Continue on WhatsApp" proves the number and goes on; a taken number leads to both ways out', async () => {
  const { canvas, press, toasts, platform } = await openBoard();
  const start = async () => {
    await card(canvas, 'agent-school-4').hover();
    await card(canvas, 'agent-school-4').getByRole('button', { name: 'Continue on WhatsApp' }).click();
  };
  const prove = async (phone: string) => {
    await canvas.getByLabel('Your WhatsApp number').fill(phone);
    await canvas.keyboard.press('Enter');
    await canvas.getByLabel('The code you received').fill('000000');
    await press('Confirm');
    await canvas.getByText('Incorrect code').waitFor();
    await canvas.getByLabel('The code you received').fill('123456');
    await press('Confirm');
  };
  await start();
  await prove('+1 555 012 3499');
  await canvas.getByText('This WhatsApp is linked to another account').waitFor();
  await press('Connect another number');
  await canvas.getByLabel('Your WhatsApp number').fill('0155 501 23499');
  await press('Send code');
  await canvas.getByText("That's the number linked to the other account.").waitFor();
  await canvas.keyboard.press('Escape');
  await start();
  await press('Move a line here');
  await expect.poll(toasts).toContain('Mira Stone just wrote to you on WhatsApp');
  expect(platform.requests('POST /api/agents/{agent}/whatsapp/link-owner').at(-1)?.body).toMatchObject({
    move_line: true,
  });
  await expect.poll(() => canvas.locator('.wa-phone').innerText()).toBe('+15550123499');
});
