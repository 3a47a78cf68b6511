import { expect, test } from 'vitest';
import { isStoring, looksSecret, wordsSent } from './typed-rules.ts';

test.each([
  ['sk_live_51Hx8bQeZvKYlo2C', true],
  ['eyJhbGciOiJIUzI1NiJ9.eyJzdWIi', true],
  ['EAAGm0PX4ZCpsBAKZCZBxYz12', true],
  ['Rye bread on Friday, 12 loaves', false],
  ['https://olive.example/menu/2026/spring', false],
  ['+972 52-123-45678901234', false],
  ['invoice-2026-december-final.pdf', false],
  ['dana.levi.bakery2026@practice.example', false],
])('%s is taken for a secret: %s', (text, isSecret) => expect(looksSecret(text)).toBe(isSecret));

test('a text has left once a call that stores something took it, however it was written there', () => {
  const body = JSON.stringify({ text: 'Two "rye"\nloaves' });
  const { isThere, isWhole } = wordsSent(['POST', '/api/notes', { body }]);
  expect([isThere(' Two "rye"\nloaves\n'), isThere('Three loaves')]).toEqual([true, false]);
  expect([isThere('Rye'), isThere('not')]).toEqual([true, false]); // of "notes"
  expect(['two rye loaves', 'Two "rye"', 'text'].map(isWhole)).toEqual([true, false, false]);
  expect(
    [
      { name: 'api', values: ['POST', '/api/notes', {}] },
      { name: 'api', values: ['GET', '/api/notes?q=rye'] },
      { name: 'api', values: ['POST', '/api/domains/checkout', {}] },
      { name: 'webScreenFetch', values: [{ method: 'POST', path: '/api/audience/preview' }] },
      { name: 'webScreenFetch', values: [{ method: 'PUT', path: '/api/audience/1' }] },
      { name: 'api', values: ['POST', '/api/audience/email/test', {}] },
      { name: 'api', values: ['POST', '/api/video-studio/quote', {}] },
      { name: 'api', values: ['POST', '/api/voice-studio/direction', {}] },
      { name: 'composerSuggest', values: ['agent', 'Two'] },
      { name: 'openExternal', values: ['https://olive.example'] },
    ].map(isStoring),
  ).toEqual([true, false, true, false, true, false, false, false, false, false]);
});
