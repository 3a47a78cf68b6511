import { beforeEach, expect, test, vi } from 'vitest';
import { storeChoice } from '../../shared/stored-choices.ts';
import type { Keeping } from './remembered-answers.ts';

let room = Infinity;
const stored: Record<string, string> = {};
const used = () => Object.entries(stored).flat().join('').length;
Object.setPrototypeOf(stored, {
  getItem: (key: string) => stored[key] ?? null,
  removeItem: (key: string) => delete stored[key],
  setItem(key: string, value: string) {
    if (used() - (stored[key]?.length ?? 0) + key.length + value.length > room) throw new Error('quota');
    stored[key] = value;
  },
});
vi.stubGlobal('localStorage', stored);
vi.stubGlobal('requestIdleCallback', (work: () => void) => work());

beforeEach(() => {
  for (const key of Object.keys(stored)) delete stored[key];
  room = Infinity;
  restart();
});

const restart = () => vi.resetModules();

async function openScreen(whose = {}) {
  const { rememberedAnswers } = await import('./remembered-answers.ts');
  const life = new AbortController();
  const answers = rememberedAnswers(
    { owner: 'dana', business: 'default', name: 'ideas', ...whose },
    life.signal,
  );
  /** Returns all answers that were painted, in order. */
  async function read(key: string, fresh: unknown, keeping?: Keeping) {
    const painted: unknown[] = [];
    await answers.cached(
      key,
      async () => fresh,
      (answer) => painted.push(answer),
      keeping,
    );
    return painted;
  }
  return { ...answers, read, leave: () => life.abort() };
}

const storedKeys = () =>
  Object.keys(stored)
    .flatMap((entry) => entry.split('|')[3] ?? [])
    .sort();
const text = (length: number) => 'x'.repeat(length - 2); // the JSON adds two quotes

test('an answer is painted first at the next visit, for its own owner, business and screen alone', async () => {
  const screen = await openScreen();
  expect(await screen.read('list', 1)).toEqual([1]);
  await screen.read('private', 1, { memoryOnly: true });
  expect(await screen.read('private', 2, { memoryOnly: true })).toEqual([1, 2]);
  for (const other of [{ owner: 'tom' }, { business: 'garden' }, { name: 'gallery' }])
    expect(await (await openScreen(other)).read('list', 9)).toEqual([9]);

  restart();
  const again = await openScreen();
  expect([await again.read('list', 2), await again.read('private', 3)]).toEqual([[1, 2], [3]]);
});

test.each<[string, (screen: Awaited<ReturnType<typeof openScreen>>) => unknown, unknown[]]>([
  ['the leave', (screen) => screen.leave(), ['next']],
  ['forget', (screen) => screen.forget('list'), ['next']],
  ['a newer load', (screen) => screen.read('list', 'newer'), ['newer', 'next']],
])('an answer that comes after %s is neither painted nor kept', async (_case, meanwhile, nextVisit) => {
  const screen = await openScreen();
  let answer = (_late: string) => {};
  const reading = screen.read('list', new Promise((resolve) => (answer = resolve)));
  await meanwhile(screen);
  answer('late');
  expect(await reading).toEqual([]);
  restart();
  expect(await (await openScreen()).read('list', 'next')).toEqual(nextVisit);
});

test('an answer too large to store takes the older one with it', async () => {
  const { read } = await openScreen();
  await read('list', text(399_999));
  expect(storedKeys()).toEqual(['list']);
  await read('list', text(400_000));
  expect(storedKeys()).toEqual([]);
});

test('the answer that wasn’t used for longest is deleted first, and all are deleted if other data needs the room', async () => {
  const { read } = await openScreen();
  for (const key of 'abcdeaf') await read(key, text(390_000));
  expect(storedKeys()).toEqual([...'acdef']);

  room = used() - 400_000;
  await read('g', text(1000));
  expect(storedKeys()).toEqual([...'aefg']);

  storeChoice('queued', text(500_000));
  expect(Object.keys(stored)).toEqual(['queued']);
  room = used();
  expect([await read('h', 1), Object.keys(stored)]).toEqual([[1], ['queued']]);
});
