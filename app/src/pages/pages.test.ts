import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { windowMessages } from '../foundation/event-hub.ts';
import { withBusiness } from '../platform/business-scope.ts';
import { openSessionSecret, saveSessionSecret } from '../settings/session-secret.ts';
import { openSettings, saveConfig } from '../settings/settings-record.ts';
import { makeShellInMemory, type ShellInMemory, type WindowInMemory } from '../shell/in-memory.ts';
import { useShell } from '../shell/index.ts';
import { nativeBounds, viewPlace } from './native-bounds.ts';
import { platformUrl, samePlatform } from './platform-address.ts';
import { makePreviewHistory } from './preview-history.ts';
import { hidePreview, openPreview, placePreview, resetPreview } from './preview.ts';
import { connectPages } from './surroundings.ts';
import { openTeam } from './team-window.ts';
import { openAuthed } from './viewer-windows.ts';

const base = 'https://platform.example';
let shell: ShellInMemory;
let main: WindowInMemory;

beforeEach(() => {
  useShell((shell = makeShellInMemory()));
  const profile = shell.app.folder('profile');
  openSettings(profile);
  saveConfig({ api_base: base });
  openSessionSecret(profile, shell.secrets);
  saveSessionSecret('s3cret');
  main = shell.openWindow({ title: '', width: 1280, height: 800, page: 'main-window' });
  connectPages({ mainWindow: () => main, followTextSize() {}, savePrivateFile: async () => {} });
  vi.useFakeTimers();
});

afterEach(() => {
  resetPreview();
  vi.useRealTimers();
});

test('a path becomes an address on the platform, or is refused', () => {
  const paths = {
    '/studio/a1': '/apps/a1/editor',
    '/studio/a1?tab=2': '/studio/a1?tab=2',
    '/studio/a1/more': '/studio/a1/more',
    '/a/../../b#c': '/b#c',
  };
  for (const [route, path] of Object.entries(paths)) expect(platformUrl(route, base)).toBe(base + path);
  expect(platformUrl(undefined, base)).toBe(`${base}/`);
  for (const route of ['', 'apps', '//mill.example', '/\\mill.example', '/\t/mill.example', '/a b', base]) {
    expect(() => platformUrl(route, base), route).toThrow('Invalid platform path');
  }
  const others = [
    `${base}:8443/`,
    'http://platform.example/',
    `${base}@mill.example/`,
    `blob:${base}/1`,
    'words',
  ];
  expect([...others, 'HTTPS://Platform.example:443/a'].filter((one) => samePlatform(one, base))).toHaveLength(
    1,
  );
});

test('a rectangle is made whole, and mirrored only for a shell that counts from the right', () => {
  const rect = { x: 300, y: 10, width: 700, height: 20 };
  expect(nativeBounds(rect, 1280, true)).toEqual({ ...rect, x: 280 });
  expect(nativeBounds(rect, 900, true).x).toBe(0);
  expect(viewPlace({ ...rect, x: -3.4, width: 500.6 }, 1280)).toEqual({
    ...rect,
    x: 0,
    width: 501,
    radius: 0,
  });
});

test('a page that replaces itself leaves one step, and a step its view forgot is found by its address', () => {
  const history = makePreviewHistory();
  history.moved('platform', { address: 'a', current: 1, entries: [1] }, true);
  history.moved('platform', { address: 'b', current: 2, entries: [2] }, true);
  expect(history.has(-1)).toBe(false);
  history.moved('outside', { address: 'c', current: 3, entries: [3] }, true);
  history.moved('platform', { address: 'about:blank', current: 4, entries: [4] }, false);
  expect(history.go(-1)).toEqual({ side: 'platform', address: 'b', entry: undefined });
  history.moved('platform', { address: 'b', current: 5, entries: [4, 5] }, true);
  expect([history.has(-1), history.go(1)?.address]).toEqual([false, 'c']);
});

test('a page that stays empty is shown after ten seconds, where the window last wanted it', async () => {
  const rect = { x: 600, y: 80, width: 400, height: 500, radius: 14 };
  const told: string[] = [];
  const stop = windowMessages.listen((channel) => void told.push(channel));
  openPreview('HTTPS://mill.example/');
  placePreview(rect);
  await vi.advanceTimersByTimeAsync(9900);
  expect(main.views).toMatchObject([{ place: null, options: { partition: 'persist:outside' } }]);
  await vi.advanceTimersByTimeAsync(200);
  expect(main.views).toMatchObject([{ place: rect }]);
  hidePreview();
  placePreview();
  expect(main.views).toMatchObject([{ place: null }]);

  main.setBounds({ width: 1000 });
  expect(told.at(-1)).toBe('preview:replace');
  main.page.reload();
  expect(main.views).toMatchObject([{ removed: true }]);
  stop();
});

test('a viewer whose page needs more than 30 seconds is never seen', async () => {
  const opening = expect(openAuthed('/credit-usage')).rejects.toThrow('Page load timed out. Try again.');
  const viewer = shell.windows[1]!;
  viewer.page.load = () => new Promise(() => {});
  await vi.advanceTimersByTimeAsync(29_999);
  expect(viewer).toMatchObject({ visible: false, destroyed: false });
  await vi.advanceTimersByTimeAsync(1);
  await opening;
  expect(viewer.destroyed).toBe(true);
  expect(shell.partition('persist:platform').cookies).toEqual([
    { origin: base, name: 'qve2_session', value: 's3cret', httpOnly: true, secure: true, sameSite: 'Lax' },
  ]);
});

test('each business has its own window for the live team, which comes back when it is asked for again', async () => {
  for (const business of ['bakery', 'garden', 'bakery']) await withBusiness(business, openTeam);
  expect(
    shell.windows.slice(1).map(({ page }) => new URL(page.address).searchParams.get('business')),
  ).toEqual(['bakery', 'garden']);
});
