import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { openSettings } from '../settings/settings-record.ts';
import { makeShellInMemory, type ViewInMemory, type WindowInMemory } from '../shell/in-memory.ts';
import { useShell } from '../shell/index.ts';
import { forgetPictures, pagePicture } from './page-pictures.ts';
import { connectPages } from './surroundings.ts';

const never = () => new Promise<never>(() => {});
const site = (name: string | number) => `https://mill.example/${name}`;
let main: WindowInMemory;
/** What is different about the next simulated pages. By default they can be pictured at once. */
let manner: Partial<ViewInMemory>;

beforeEach(() => {
  const shell = makeShellInMemory();
  useShell(shell);
  openSettings(shell.app.folder('profile'));
  main = shell.openWindow({ title: '', width: 1280, height: 800, page: 'main-window' });
  connectPages({ mainWindow: () => main, followTextSize() {}, savePrivateFile: async () => {} });
  manner = {};
  const { addView } = main;
  const usual = { run: async () => 100, picture: async () => Buffer.from('jpeg') };
  main.addView = (options) =>
    Object.assign(addView(options), usual, { title: `${main.views.length}` }, manner);
  vi.useFakeTimers();
});

afterEach(() => {
  forgetPictures();
  vi.useRealTimers();
});

async function titleOf(address: string, age?: number) {
  const asked = pagePicture(address, age);
  await vi.runAllTimersAsync();
  return (await asked)?.title;
}

test('a picture is kept for the age that is asked, none for 15 s, and the 61st address drops the oldest', async () => {
  expect([await titleOf('file:///etc/passwd'), await titleOf(site('a'))]).toEqual([undefined, '1']);
  vi.advanceTimersByTime(4000);
  expect(await titleOf(site('a'), 1000)).toBe('1');
  vi.advanceTimersByTime(2000);
  expect([await titleOf(site('a')), await titleOf(site('a'), 1000)]).toEqual(['1', '2']);

  manner = { run: async () => 40 };
  vi.advanceTimersByTime(600_000);
  expect([await titleOf(site('a')), await titleOf(site('b'))]).toEqual(['2', undefined]);
  manner = {};
  expect(await titleOf(site('b'))).toBeUndefined();
  vi.advanceTimersByTime(15_000);
  expect(await titleOf(site('b'))).toBe('5');

  for (let more = 0; more < 59; more++) await titleOf(site(more));
  expect([await titleOf(site('b')), await titleOf(site('a'))]).toEqual(['5', '65']);
});

let length = 100;
test.each<[string, Partial<ViewInMemory>, boolean]>([
  ['keeps changing', { run: async () => length++ }, true],
  ['never ends its load', { load: never }, true],
  ['never answers', { run: never }, false],
  ['is never drawn', { picture: never }, false],
  ['fails to be drawn', { picture: () => Promise.reject(new Error('gone')) }, false],
  ['leads over the border for ever', { load: async () => (leadOver(), never()) }, false],
])('a page that %s holds up no other', async (_how, given, isPictured) => {
  manner = given;
  expect((await titleOf(site('a'))) !== undefined).toBe(isPictured);
  manner = {};
  expect(await titleOf(site('b'))).toBeDefined();
  expect(main.views.filter(({ removed }) => !removed)).toEqual([]);
});

function leadOver() {
  const view = main.views.at(-1)!;
  view.navigate(
    view.options.partition === 'persist:outside' ? 'https://platform.zevovozo.example/' : site('a'),
  );
}

test('pictures under way or in the line at the sign-out are neither answered nor kept', async () => {
  const asked = Promise.all([pagePicture(site('a')), pagePicture(site('b'))]);
  await vi.advanceTimersByTimeAsync(1000);
  forgetPictures();
  expect(main.views).toMatchObject([{ removed: true }]);
  expect(await asked).toEqual([null, null]);
  expect(await titleOf(site('a'))).toBe('2');
});
