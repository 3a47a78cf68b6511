import { expect, test } from 'vitest';
import { openingOf, originToCapture } from './source-choice.ts';

const platform = 'https://platform.example/base';
const running = { status: 'running', origin: 'https://shop.example' };
const paused = { ...running, status: 'paused' };
const desk = 'https://shop.example/desk?view=7';

const outcome = (work: () => unknown) => {
  try {
    return work();
  } catch (failure) {
    return (failure as Error).message;
  }
};

test.each([
  ['nothing is captured', desk, undefined, { act: 'begin', href: desk, origin: 'https://shop.example' }],
  ['one runs, whatever is asked for', 'https://other.example/', running, { act: 'show' }],
  ['one is paused', desk, paused, { act: 'sign in', href: desk }],
  ['another application is paused', 'https://other.example/', paused, 'finish_current_capture'],
  ['the platform itself', 'https://platform.example/team', running, 'platform_is_not_source'],
  ['an address with a sign-in', 'https://shop.example/?session=1', running, 'credential_in_url'],
])('an address is opened: %s', (_case, address, crawl, expected) => {
  expect(outcome(() => openingOf(address, platform, crawl))).toEqual(expected);
});

test('Start captures the application to which the sign-in led, and resumes only the paused one', () => {
  const begun = (address: string, crawl?: typeof paused) =>
    outcome(() => originToCapture(address, platform, crawl));
  expect(begun('https://app.shop.example/home')).toBe('https://app.shop.example');
  expect(begun(desk, paused)).toBe('https://shop.example');
  expect(begun('https://app.shop.example/home', paused)).toBe('return_to_source_after_login');
  expect(begun('https://platform.example/')).toBe('platform_is_not_source');
});
