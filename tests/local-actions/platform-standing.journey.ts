// The app mustn't mistake a web server that answers in the platform's place, or silence, for the platform's decision.
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { webServersPage } from '../../practice-platform/index.ts';
import { openHands } from '../support/hands.ts';
import { openApp } from '../support/journey.ts';

const polls = 'GET /api/desktop/actions/pending';
const claims = 'POST /api/desktop/actions/{id}/claim';
const reports = 'POST /api/desktop/actions/{id}/complete';
const hour = 3_600_000;

test('if a web server answers in place of the platform, this computer stays connected, and no report is lost', async () => {
  const app = await openHands();
  const { platform } = app;
  const revoked = await app.listen('onDeviceRevoked');
  // the last answer does come from the platform, but the platform still accepts this computer's heartbeat after it
  for (const answer of [
    { ...webServersPage, status: 404 },
    { ...webServersPage, status: 503 },
    { status: 404 },
  ]) {
    await app.ask('notify', {}).report();
    platform.answer(polls, { ...answer, times: 1 });
    await app.ask('notify', {}).report(); // ends the poll that is waiting for an action
    expect((await app.ask('notify', {}).report())?.status).toBe('completed');
  }
  expect(await revoked()).toEqual([]);
  expect(await app.qv2.sessionState()).toMatchObject({ device: { revoked: false } });

  platform.answer(reports, { ...webServersPage, status: 404, times: 1 });
  expect((await app.ask('notify', {}).outcome).status).toBe('completed');
});

test.for([2 * hour, -2 * hour])(
  'with a clock that is %i ms apart from the platform’s, a card has its time and its answer counts',
  async (ahead) => {
    const app = await openHands();
    const { platform } = app;
    platform.setClockAhead(-ahead);
    const asked = app.open('https://mill.example/');
    const { sheet, press } = await app.card('mill.example');
    await expect.poll(() => sheet.getByRole('timer').innerText()).toMatch(/^(10:0\d|9:\d\d)$/);
    await press('Allow once');
    expect((await asked.report())?.status).toBe('completed');

    const late = app.open('https://late.example/', { expires_at: (Date.now() - ahead) / 1000 + 3 });
    await app.card('late.example');
    expect((await late.report())?.result).toEqual({ code: 'expired_under_dialog' });
  },
);

test('a card can still be answered after the computer’s clock was changed', async () => {
  const app = await openHands();
  const asked = app.open('https://mill.example/');
  const { press } = await app.card('mill.example');
  await app.setClockAhead(-2 * hour);
  await press('Allow once');
  expect((await asked.report())?.status).toBe('completed');
});

test('if the answer to a claim is lost, the action is claimed again, or reported as not started', async () => {
  const app = await openHands();
  const { platform, computer } = app;
  platform.answer(claims, { lost: true, times: 1 });
  const again = app.open('https://again.example/');
  await (await app.card('again.example')).press('Allow once');
  expect((await again.report())?.status).toBe('completed');
  expect(again.claims()).toHaveLength(2);

  platform.answer(claims, { status: 409 });
  platform.answer(claims, { lost: true, times: 1 });
  const refused = app.open('https://refused.example/');
  expect(await refused.outcome).toMatchObject({ status: 'cancelled', result: { code: 'not_started' } });
  expect(computer.opened()).toEqual(['https://again.example/']);
});

test('after a kill during a claim, the action is claimed again, and half-written files are removed', async () => {
  const first = await openHands(openApp());
  const { platform, computer } = first;
  const takeBack = platform.answer(claims, { never: true });
  platform.answer(claims, { lost: true, times: 1 });
  const asked = first.open('https://mill.example/');
  await expect.poll(asked.claims).toHaveLength(2);
  await first.kill();
  takeBack();
  const torn = join(computer.profile, 'action-journal.json.999999.tmp');
  writeFileSync(torn, '{"actions"');

  const again = await openHands(openApp({ platform, computer }));
  await (await again.card('mill.example')).press('Allow once');
  expect((await asked.report())?.status).toBe('completed');
  expect(existsSync(torn)).toBe(false);
  // the app removes the action from its journal only after the platform has confirmed the report
  const journal = () => JSON.parse(readFileSync(join(computer.profile, 'action-journal.json'), 'utf8'));
  await expect.poll(() => journal().actions).toEqual({});
});
