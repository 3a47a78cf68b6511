import { expect, test } from 'vitest';
import { openApp, sharedApp, type Journey } from '../support/journey.ts';
import { repeatQuestion } from '../support/lost-answers.ts';
import { startPracticeDesktop } from '../support/owners-desktop.ts';
import { reloadPage } from '../support/sidebar.ts';

const REPLY = 'POST /api/content/inbox/comments/reply';
const sent = ({ platform }: Journey) => platform.requests(REPLY).length;

/** Makes the platform accept every reply. The first answer comes after `delay` milliseconds. */
function carryOut({ platform }: Journey, delay = 0) {
  platform.answer(REPLY, { body: {} });
  if (delay) platform.answer(REPLY, { body: {}, delay, times: 1 });
}

/** Sends a reply as a screen does. Resolves with the outcome. */
const reply = ({ qv2 }: Journey, text = 'We are open') =>
  qv2.screen.api('POST', '/api/content/inbox/comments/reply', { text }).then(
    () => 'answered',
    (failure: Error) => failure.message,
  );

test('after a reload during a slow answer, the page gets that answer, and another change is sent', async () => {
  const app = await sharedApp();
  carryOut(app, 3000);
  void reply(app).catch(() => {});
  await expect.poll(() => sent(app)).toBe(1);
  await reloadPage(app);
  expect(await reply(app)).toBe('answered');
  expect(sent(app)).toBe(1);
  expect(await reply(app, 'We are closed')).toBe('answered');
  await expect.poll(async () => [sent(app), await repeatQuestion(app).count()]).toEqual([2, 0]);
});

test('Quit waits in the background for an answer; after a kill, the owner is asked before the same change is sent again', async () => {
  const desktop = await startPracticeDesktop();
  const first = await openApp({ env: desktop.env });
  await first.mainView();
  carryOut(first, 2000);
  void reply(first).catch(() => {});
  await expect.poll(() => sent(first)).toBe(1);
  await first.quit();

  const { platform, computer } = first;
  const second = await openApp({ env: desktop.env, platform, computer });
  await second.mainView();
  // the first app got its answer before it ended, so the same reply can be sent again without a question
  expect(await reply(second)).toBe('answered');
  carryOut(second, 60_000);
  void reply(second, 'Come in').catch(() => {});
  await expect.poll(() => sent(second)).toBe(3);
  await second.kill();

  const third = await openApp({ env: desktop.env, platform, computer });
  await third.mainView();
  expect(await reply(third, 'Another')).toBe('answered');
  const again = reply(third, 'Come in');
  await repeatQuestion(third).getByRole('button', { name: 'Check first' }).click();
  expect(await again).toContain('CHECK_FIRST');
  expect(sent(third)).toBe(4);
});
