import { expect, test } from 'vitest';
import { liveUrl } from './avatar-call.ts';

test("only an avatar's https page on the platform opens as a call", () => {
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
  expect(() => liveUrl('/avatar/a', 'http://localhost:47600')).toThrow('not an avatar page');
});
