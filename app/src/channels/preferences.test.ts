// Tests small channels: the owner's plan, the switches for agents' capabilities, apps, attachments and screenshots.
import { mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { afterAll, beforeAll, describe, expect, onTestFinished, test, vi } from 'vitest';
import {
  startPracticePlatform,
  type PlayedAnswer,
  type PracticePlatform,
} from '../../../practice-platform/index.ts';
import { deviceChanged } from '../foundation/event-hub.ts';
import { before, list, openRestorePoints } from '../owner-files/restore-points.ts';
import { thumbnail } from '../platform/app-catalogue.ts';
import { openSessionSecret, saveSessionSecret } from '../settings/session-secret.ts';
import { openSettings } from '../settings/settings-record.ts';
import { makeShellInMemory } from '../shell/in-memory.ts';
import { useShell } from '../shell/index.ts';
import { registerAppChannels } from './apps.ts';
import { registerComposerChannels } from './composer.ts';
import { registerDesktopChannels } from './desktop.ts';
import { registerPreferenceChannels } from './preferences.ts';

const shell = makeShellInMemory();
let platform: PracticePlatform;

const signIn = (email = 'dana@practice.example') => void saveSessionSecret(platform.sessionToken(email));
const play = (route: string, answer: PlayedAnswer) => onTestFinished(platform.answer(route, answer));
const lastRequest = () => platform.requests().at(-1);

beforeAll(async () => {
  platform = await startPracticePlatform();
  process.env.QV_DESKTOP_PLATFORM = platform.address;
  useShell(shell);
  openSettings(shell.app.folder('profile'));
  openSessionSecret(shell.app.folder('profile'), shell.secrets);
  await openRestorePoints(shell.app.folder('profile'));
  signIn();
  registerAppChannels();
  registerComposerChannels({ suggestionMs: 300, earlyCancelMs: 50 });
  registerDesktopChannels();
  registerPreferenceChannels();
});
afterAll(() => platform.stop());

test('the cards show what could be read, but a plan needs its credits and an invitation its code', async () => {
  play('GET /api/auth/me', { status: 500 });
  play('GET /api/agents/credits', { status: 503 });
  await expect(shell.ask('account:plan')).rejects.toThrow('[qv:503:');
  play('GET /api/agents/credits', { body: {} });
  play('GET /api/auth/billing/status', {
    body: { subscription_plan: 'pro', payment_attention: { required: true } },
  });
  expect(await shell.ask('account:plan')).toEqual({
    plan: 'pro',
    planLabel: '',
    status: '',
    renews: '',
    balance: 0,
    included: 0,
    attention: true,
  });

  expect(await shell.ask('account:referral')).toMatchObject({ joined: 2, credits: 450 });
  play('GET /api/referral/my-stats', { status: 500 });
  play('GET /api/referral/my-code', { body: { code: 'a&b' } });
  expect(await shell.ask('account:referral')).toEqual({
    link: `${platform.address}/?ref=a%26b`,
    joined: 0,
    credits: 0,
  });
  play('GET /api/referral/my-code', { body: {} });
  await expect(shell.ask('account:referral')).rejects.toThrow('no referral code');
});

test('switching restore points off deletes them, unless the environment keeps them on', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'work-'));
  writeFileSync(join(folder, 'a.txt'), 'a');
  await before({ folder, reason: 'write_file' });

  vi.stubEnv('QV_DESKTOP_FEATURE_CHECKPOINTS', '1');
  await shell.ask('features:set', 'checkpoints', false);
  expect(await list()).toHaveLength(1);
  vi.unstubAllEnvs();
  await shell.ask('features:set', 'checkpoints', false);
  expect(await list()).toEqual([]);
  await expect(shell.ask('features:set', 'flying', true)).rejects.toThrow('unknown capability: flying');
});

test('only a boolean changes the control options, and the platform is told either way', async () => {
  const announced = vi.fn();
  const stop = deviceChanged.listen(announced);
  onTestFinished(() => void stop());
  const set = (ui_automation: unknown) =>
    shell.ask('control:set-options', { ui_automation: ui_automation as boolean });
  expect([await set('no'), await set(false)]).toMatchObject([
    { ui_automation: true },
    { ui_automation: false },
  ]);
  expect(announced).toHaveBeenCalledTimes(2);
});

test('the picture of the screen is that of the primary display, fitted', async () => {
  const usual = shell.computer.displays[0]!;
  const large = { ...usual, id: 'large', bounds: { x: 1920, y: 0, width: 3840, height: 2400 } };
  shell.computer.displays = [{ ...usual, primary: false }, large];
  expect(await shell.ask('screen:capture')).toBe(`data:image/png;base64,${btoa('image/png 1920x1200')}`);
  shell.computer.displays = [];
  await expect(shell.ask('screen:capture')).rejects.toThrow('no screen available');
});

describe('apps', () => {
  test('no list is answered for a session that has changed meanwhile, nor one that is no list', async () => {
    onTestFinished(() => signIn());
    for (const route of ['GET /api/auth/session-token', 'GET /api/apps']) {
      signIn();
      const asked = platform.requests(route).length;
      play(route, { delay: 400, times: 1 });
      const listing = shell.ask('apps:list');
      await expect.poll(() => platform.requests(route), { interval: 5 }).toHaveLength(asked + 1);
      signIn('tom@practice.example');
      await expect(listing).rejects.toThrow('App session changed');
    }
    play('GET /api/apps', { body: { apps: [] } });
    await expect(shell.ask('apps:list')).rejects.toThrow('Invalid app catalog response');
  });

  test('a picture that is slow, empty or longer than it says is unavailable, and a bad id asks nobody', async () => {
    expect(await thumbnail('stalled', 100)).toEqual({ status: 'unavailable' });
    for (const id of ['empty', '4mib-unannounced', '404']) {
      expect(await thumbnail(id), id).toEqual({ status: 'unavailable' });
    }
    const last = lastRequest();
    for (const id of ['a'.repeat(161), '../me', ''])
      expect(await thumbnail(id)).toEqual({ status: 'refused' });
    expect(lastRequest()).toBe(last);
  });

  test('the time clock is on only when the platform says exactly that', async () => {
    expect(await shell.ask('feature:time-clock')).toBe(true);
    for (const answer of [{ body: { enabled: 'true' } }, { status: 404 }]) {
      play('GET /api/time-clock/access', answer);
      expect(await shell.ask('feature:time-clock')).toBe(false);
    }
  });
});

describe('the composer', () => {
  const upload = (size: number, forMessage: boolean) =>
    shell.ask('attach:upload', 'agent-ben', '', '', new Uint8Array(size), { forMessage });

  test('25 MiB are uploaded and one byte more is not; only a message names its purpose', async () => {
    expect((await upload(26_214_400, false)).text).toBe(
      'The file file (application/octet-stream, 26214400 bytes).',
    );
    const last = lastRequest();
    expect(last?.body).not.toHaveProperty('purpose');
    await expect(upload(26_214_401, false)).rejects.toThrow('file too large (max 25MB)');
    expect(lastRequest()).toBe(last);
    await upload(1, true);
    expect(lastRequest()?.body).toHaveProperty('purpose', 'message');
  });

  test('a cancel that comes before the bytes ends their upload, and is not remembered for ever', async () => {
    const send = (uploadId: string) =>
      shell.ask('attach:upload', 'agent-ben', 'a.txt', '', new Uint8Array(1), { uploadId, forMessage: true });
    void shell.ask('attach:cancel', 'early');
    await expect(send('early')).rejects.toThrow();

    await send('late');
    await shell.ask('attach:cancel', 'late');
    await pause(100);
    await expect(send('late')).resolves.toHaveProperty('text');
  });

  test('a suggestion is asked for with the newest messages only, and a late one is none', async () => {
    const route = 'POST /api/desktop/composer-suggest';
    const recent = Array.from({ length: 12 }, (_, at) => ({ role: 'user', content: `${at}`, id: at }));
    expect(await shell.ask('composer:suggest', 'a', 'slow', 'en', recent, 'Core' as 'core')).toEqual({
      suggestions: [],
    });
    await expect
      .poll(() => platform.requests(route).at(-1)?.body)
      .toEqual({
        agent_id: 'a',
        text: 'slow',
        lang: 'en',
        surface: '',
        recent: recent.slice(4).map(({ role, content }) => ({ role, content })),
      });
  });
});
