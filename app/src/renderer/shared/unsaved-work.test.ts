import { beforeEach, expect, test } from 'vitest';
import {
  askAboutWork,
  findStoredWork,
  holdWork,
  mayDropThis,
  mayDropWork,
  mayEndAccount,
  mayChangeLanguage,
  mayRebuildScreens,
  mayRebuildThisScreen,
  releaseWork,
  type UnsavedWork,
} from './unsaved-work.ts';

const asked: string[][] = [];
let answer = false;
askAboutWork(async ({ unsaved }) => {
  asked.push(unsaved);
  return answer;
});
beforeEach(() => void asked.splice(0));

const work = (name: string, save?: () => Promise<unknown>): UnsavedWork => ({ name: () => name, save });

test('a draft is saved without a word, and the owner is asked about what remains', async () => {
  const saved: string[] = [];
  const campaign = work('Spring sale', async () => saved.push('Spring sale'));
  const offline = work('Summer sale', () => Promise.reject(new Error('offline')));
  const journey = work('Welcome');
  holdWork(campaign);
  expect(await mayDropWork()).toBe(true);
  expect([saved, asked]).toEqual([['Spring sale'], []]);

  holdWork(offline);
  holdWork(journey);
  const both = [mayDropWork(), mayDropWork()];
  expect(await Promise.all(both)).toEqual([false, false]);
  expect(asked).toEqual([['Summer sale', 'Welcome']]);

  answer = true;
  expect(await mayDropThis(journey)).toBe(true);
  expect(asked[1]).toEqual(['Welcome']);
  for (const one of [campaign, offline, journey]) releaseWork(one);
  expect(await mayDropThis(journey)).toBe(true);
  expect(asked).toHaveLength(2);
});

test('a refresh asks about the screen in sight alone, and a language about none that takes its work along', async () => {
  const [flow, journey] = [true, false].map((isConnected) => ({
    ...work(isConnected ? 'Flow' : 'Journey'),
    screenElement: { isConnected } as Element,
  }));
  holdWork(flow!);
  holdWork(journey!);
  answer = false;
  expect([await mayRebuildThisScreen(), await mayChangeLanguage(), await mayRebuildScreens()]).toEqual([
    false,
    true,
    false,
  ]);
  expect(asked).toEqual([['Flow'], ['Flow', 'Journey']]);
  for (const one of [flow!, journey!]) releaseWork(one);
});

test('what waits for the owner is asked about only before the window ends', async () => {
  const contract = { ...work('Wedding cake'), outlivesScreens: true };
  holdWork(contract);
  answer = false;
  expect([await mayRebuildScreens(), await mayDropWork()]).toEqual([true, false]);
  expect(asked).toEqual([['Wedding cake']]);
  releaseWork(contract);
});

test('a sign-out doesn’t name what ended while it looked, though its editor still shows it', async () => {
  const copy = { ...work('Outreach'), outlivesScreens: true, outlivesWindow: true };
  const editor = { ...copy, screenElement: {} as Element };
  const looks = [async () => {}, async () => releaseWork(copy)];
  findStoredWork(
    async () =>
      looks
        .shift()?.()
        .then(() => []) ?? [],
  );
  holdWork(copy);
  holdWork(editor);
  answer = false;
  expect([await mayEndAccount(), await mayEndAccount()]).toEqual([false, true]);
  expect(asked).toEqual([['Outreach']]);
  releaseWork(editor);
});
