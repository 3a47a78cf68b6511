import { expect, test } from 'vitest';
import { answered, openAgent, pieces, write } from '../support/chat.ts';
import { sharedApp } from '../support/journey.ts';

const rows = '#messages .msg .body';

test('a reply goes on after the network was away, with no gap and nothing twice', async () => {
  const app = await sharedApp();
  await openAgent(app, 'agent-ben');
  await write(app, '#cut 4');

  await app.text('#activity.working').toContain('Reconnecting');
  await app.text('.msg.pending .body').toBe(pieces(3));
  await app.text('.msg.pending .body').toContain(pieces(9));
  await app.text('#activity').not.toContain('Reconnecting');
  await answered(app);
  await app.texts(rows).toEqual(['#cut 4', pieces(12)]);
});

test('a message sent without a network comes back into the box, and goes once the network is back', async () => {
  const app = await sharedApp();
  const { page, platform } = app;
  await openAgent(app, 'agent-ben');
  const comeBack = platform.goAway();
  await write(app, 'Order flour #slow 1');

  // on a busy machine the connection may last a moment longer, so that the message may have been sent
  await expect
    .poll(() => page.locator('#notice-bar').innerText())
    .toMatch(/No answer came|Delivery was not confirmed/);
  await expect.poll(() => page.locator('#input').inputValue()).toBe('Order flour #slow 1');

  comeBack();
  await page.locator('#btn-send').click();
  await answered(app);
  await app.texts(rows).toEqual(['Order flour #slow 1', pieces(1)]);
  await expect.poll(() => page.locator('#notice-bar').isVisible()).toBe(false);
});

test('a notice waits behind an older one, and shows once that is dealt with', async () => {
  const app = await sharedApp();
  await openAgent(app, 'agent-ben');
  await expect.poll(() => app.platform.requests('GET /api/desktop/actions/pending')).not.toEqual([]);
  app.platform.forgetDevice();
  await app.text('#notice-bar').toContain('Authorize again');

  app.platform.answer('POST /api/agents/{agent}/chat/start', { status: 503 });
  await write(app, 'Order flour');
  await app.page.locator('#messages [role=alert]').waitFor();
  await app.page.getByRole('button', { name: 'Authorize again' }).click();
  await app.text('#notice-bar').toContain('Delivery was not confirmed');
});

test('when the conversation can’t be read after the run, the reply stays and the owner hears why', async () => {
  const app = await sharedApp();
  await openAgent(app, 'agent-ben');
  app.platform.answer('GET /api/agents/{agent}/conversations/{id}/messages', { status: 503 });
  await write(app, '#slow 1');

  await app.text('#messages [role=alert]').toContain('is having trouble right now');
  await app.texts(rows).toEqual(['#slow 1', pieces(1)]);
  await expect.poll(() => app.page.locator('#btn-send.stop, #steer-bar:visible').count()).toBe(0);
});
