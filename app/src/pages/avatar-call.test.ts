import { expect, test } from 'vitest';
import { liveUrl } from './avatar-call.ts';

test("only an avatar's page on the platform opens as a call", () => {
  const base = 'https://platform.example';
  for (const target of ['/avatar/a-1_B', `${base}/avatar/a-1_B?from=app#call`]) {
    expect(liveUrl(target, base)).toBe(`${base}/avatar/a-1_B`);
  }
  const others = [
    '/avatar/',
    '/avatar/a/b',
    `/avatar/${'a'.repeat(101)}`,
    '//mill.example/avatar/a',
    `${base}:8443/avatar/a`,
    `blob:${base}/avatar/a`,
    'https://',
  ];
  for (const target of others) expect(() => liveUrl(target, base), target).toThrow('not an avatar page');

  const local = 'http://localhost:47600';
  expect(liveUrl('/avatar/a', local)).toBe(`${local}/avatar/a`);
  expect(() => liveUrl('http://127.0.0.1:47600/avatar/a', local)).toThrow('not an avatar page');
});
