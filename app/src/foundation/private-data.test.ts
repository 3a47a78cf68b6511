import { expect, test } from 'vitest';
import { withoutPrivateData } from './private-data.ts';

const home = 'C:\\Users\\Dana Levi (2)';
const owner = { home, profile: `${home}\\AppData\\zevovozo`, sessionSecret: 'short.secret' };

test.each([
  ['open C:\\Users\\Dana Levi (2)\\AppData\\zevovozo\\config.json', 'open <profile>\\config.json'],
  ['c:/users/DANA LEVI (2)/offer.pdf', '~/offer.pdf'],
  ['at file:///C:/Users/Dana%20Levi%20(2)/main.mjs:3', 'at file:///~/main.mjs:3'],
  [JSON.stringify(`${home}\\offer.pdf`), '"~\\\\offer.pdf"'],
  ['Cookie: QVE2_session=abc; theme=dark', 'Cookie: qve2_session=<redacted>; theme=dark'],
  ['refused short.secret twice', 'refused <redacted> twice'],
  ['Password: hunter2, user 7', 'Password: <redacted>, user 7'],
  ['{"api-key" : "abc","n":1}', '{"api-key" : "<redacted>","n":1}'],
  ['/callback?access_token=abc', '/callback?access_token=<redacted>'],
  ['authorization: bearer abc failed', 'authorization: <redacted> failed'],
  ['"Authorization":"Basic YTpi"', '"Authorization":"<redacted>"'],
  ['sent Bearer abc.def twice', 'sent Bearer <redacted> twice'],
  ['bearer token: abc', 'bearer <redacted> <redacted>'],
  ['to <dana.levi+shop@mail.example.co.il>, jürgen@bäcker.de', 'to <<email>>, <email>'],
  [`${'a'.repeat(31)} ${'a-_1'.repeat(8)}`, `${'a'.repeat(31)} <long-id>`],
  ['Unexpected token < in undici@7.30.5', 'Unexpected token < in undici@7.30.5'],
])('%s', (text, clean) => expect(withoutPrivateData(text, owner)).toBe(clean));

test('a home folder like "/" and no session leave the text alone', () => {
  expect(withoutPrivateData('/var/log', { home: '/', profile: '', sessionSecret: '' })).toBe('/var/log');
});

test('no long text holds the process up', () => {
  const before = process.cpuUsage();
  for (const piece of ['a', 'a.', 'a@', '@.', ' ', 'token ', '\\'])
    withoutPrivateData(`token${piece.repeat(200_000)}`, owner);
  expect(process.cpuUsage(before).user).toBeLessThan(2_000_000);
});
