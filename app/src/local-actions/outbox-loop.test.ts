import { mkdirSync, rmdirSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { deviceCalls, openActions, openPracticeDevice } from '../../../tests/support/practice-actions.ts';
import { loadConfig, saveConfig } from '../settings/settings-record.ts';
import {
  reauthorizeDevice,
  serviceState,
  startActionService,
  stopActionService,
  wakeNow,
} from './action-service.ts';
import { handleAction } from './claimed-action.ts';
import { entries, markExecuting, recordClaimed } from './journal.ts';
import { readAction } from './outbox-action.ts';
import { startOutboxLoop } from './outbox-loop.ts';

const polls = 'GET /api/desktop/actions/pending';
const claims = 'POST /api/desktop/actions/{id}/claim';
const reports = 'POST /api/desktop/actions/{id}/complete';
const registrations = 'POST /api/desktop/devices/register';

/** Starts a loop that doesn't really pause. Returns the list of the pauses that the loop asked for, in milliseconds. */
function startHurriedLoop() {
  const sleeps: number[] = [];
  const loop = startOutboxLoop({
    device: deviceCalls,
    handle: (action, signal) => handleAction(action, signal, {}),
    sleep: async (ms) => void sleeps.push(ms),
  });
  onTestFinished(loop.stop);
  return sleeps;
}

test('each failure has its wait; only unexplained ones add up, and an answer starts the count anew', async () => {
  const { platform, events } = await openPracticeDevice();
  const script = [500, 502, 503, 500, 500, 500, 401, 500, 200, 500];
  for (const status of script.toReversed()) platform.answer(polls, { status, times: 1 });
  const sleeps = startHurriedLoop();

  await expect.poll(() => platform.requests(polls)).toHaveLength(script.length + 1);
  expect(sleeps.map((ms) => Math.floor(ms / 1000))).toEqual([2, 4, 300, 8, 16, 30, 60, 30, 1, 2]);
  const told = events.map(([event]) => event).filter((event) => event !== 'actions:state');
  expect(told).toEqual(['session:expired', 'session:restored']);
  expect(serviceState()).toMatchObject({ phase: 'polling', last_error: 'Internal Server Error' });
});

test.for([{ status: 500 }, { body: {} }])(
  'a claim that is answered %j is tried again after a pause',
  async (refusal) => {
    const { platform, shell } = await openPracticeDevice();
    platform.answer(claims, { ...refusal, times: 10 });
    const { outcome } = platform.queueAction({ kind: 'notify' });
    const sleeps = startHurriedLoop();

    expect((await outcome).status).toBe('completed');
    expect(platform.requests(claims)).toHaveLength(11);
    expect(sleeps.filter((ms) => ms >= 1000 && ms <= 2000)).toHaveLength(10);
    expect(shell.desktop.notices.shown).toHaveLength(1);
  },
);

test('an action that is listed again under its card is claimed once, and the polls keep their pace', async () => {
  const { platform, card, answer } = await openActions();
  const { outcome } = platform.queueAction({ kind: 'clipboard_read' }, { listedUntilSettled: true });
  await card();
  await expect.poll(() => platform.requests(polls).length).toBeGreaterThan(1);
  await answer({ choice: 'allow' });
  await outcome;
  expect(platform.requests(claims)).toHaveLength(1);
  expect(platform.requests(polls).length).toBeLessThan(6);
});

test('an interrupted action that the platform still lists is reported, not claimed and run again', async () => {
  const { platform } = await openPracticeDevice();
  const { id } = platform.queueAction({ kind: 'notify' });
  recordClaimed(readAction({ id }), 'token', 'owner-dana');
  markExecuting(id);
  platform.answer(reports, { status: 500 });
  startHurriedLoop();

  await expect.poll(() => entries()[0]?.attempts).toBeGreaterThan(2);
  expect(platform.requests(reports)[0]?.body).toMatchObject({ result: { code: 'outcome_unknown' } });
  expect(platform.requests(claims)).toEqual([]);
});

test('a wake ends the parked poll and a sleep, and counts as no failure', async () => {
  const { platform, heard } = await openActions();
  await expect.poll(() => platform.requests(polls)).toHaveLength(1);
  platform.answer(polls, { status: 503, times: 1 });
  wakeNow();
  await expect.poll(() => serviceState().phase).toBe('feature_dark');
  wakeNow();
  await expect.poll(() => platform.requests(polls)).toHaveLength(3);
  expect(heard('actions:state')).not.toContainEqual(expect.objectContaining({ phase: 'backoff' }));
});

test('a forgotten device rests until the owner has authorized it again', async () => {
  const { platform, heard, ask } = await openActions();
  const { device_id } = loadConfig();
  await expect.poll(() => platform.requests(polls)).toHaveLength(1);
  platform.forgetDevice();
  await expect
    .poll(() => heard('device:revoked'))
    .toEqual([{ device_id, reason: expect.stringContaining('404') }]);

  wakeNow();
  platform.answer(registrations, { status: 503, times: 1 });
  expect(await reauthorizeDevice(deviceCalls.register)).toEqual({ ok: false, reason: 'register_failed' });
  expect(serviceState()).toMatchObject({ phase: 'revoked', revoked: true });
  expect([platform.requests(polls).length, platform.requests(registrations).length]).toEqual([1, 2]);

  expect((await reauthorizeDevice(deviceCalls.register)).ok).toBe(true);
  expect((await ask('notify')).status).toBe('completed');
  expect(serviceState()).toMatchObject({ revoked: false, device_id: loadConfig().device_id });
});

test('at boot a device that is gone is revoked, and a missing one is registered when the platform can', async () => {
  const { platform } = await openPracticeDevice();
  platform.forgetDevice();
  startHurriedLoop();
  await expect.poll(() => serviceState().last_error).toBe('the server no longer knows this device');
  expect(platform.requests(polls)).toEqual([]);

  saveConfig({ device_id: '', device_revoked: false });
  platform.answer(registrations, { status: 503, times: 1 });
  const sleeps = startHurriedLoop();
  await expect.poll(() => platform.requests(polls)).toHaveLength(1);
  expect(sleeps).toEqual([300_000]);
});

test('a journal that cannot be read at boot keeps the loop from taking anything on until it can', async () => {
  const { platform, profile } = await openPracticeDevice();
  mkdirSync(join(profile, 'action-journal.json'));
  startActionService(deviceCalls, {});
  onTestFinished(() => stopActionService());
  await expect.poll(() => serviceState().phase).toBe('crashed');
  expect(platform.requests(polls)).toEqual([]);

  rmdirSync(join(profile, 'action-journal.json'));
  wakeNow();
  await expect.poll(() => platform.requests(polls)).toHaveLength(1);
});
