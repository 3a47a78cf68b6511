import { expect, test } from 'vitest';
import { withUnseenSpelled } from './unseen-marks.ts';

test('characters that would disguise a text are spelled out; line ends and tabs are not', () => {
  expect(withUnseenSpelled('bill\u202efdp.exe\r\n\tls\rrm\u001b')).toBe(
    'bill‹202E›fdp.exe\r\n\tls‹000D›rm‹001B›',
  );
});
