import { expect, test } from 'vitest';
import { isPublicAddress } from './public-host.ts';

test.each([
  'http://shop.example/a.png',
  'https://localhost/',
  'https://localhost./',
  'https://LOCALHOST:8443/',
  'https://printer.local/',
  'https://x.internal./',
  'https://192.168.1.20/a',
  'https://172.31.0.1/',
  'https://100.100.0.1/',
  'https://0x7f.1/',
  'https://2130706433/',
  'https://0.0.0.0/',
  'https://[::1]/',
  'https://[::]/',
  'https://[::ffff:127.0.0.1]/',
  'https://[::ffff:10.0.0.1]/',
  'https://[fd00::1]/',
  'https://[fe80::1]/',
  'file:///etc/passwd',
  'no address',
])('%s is not public', (address) => {
  expect(isPublicAddress(address)).toBe(false);
});

test('names and addresses of the internet are public', () => {
  for (const host of ['fonts.example', 'localhost.example', '172.32.0.1', '[2001:db8::1]'])
    expect(isPublicAddress(`https://${host}/a?b`), host).toBe(true);
});
