import { expect, test } from 'vitest';
import { withUnseenSpelled } from './unseen-marks.ts';

test('characters that would disguise a text are spelled out; line ends and tabs are not', () => {
  expect(withUnseenSpelled('bill\u202efdp.exe\r\n\tls\rrm\u001b')).toBe(
    'bill‹202E›fdp.exe\r\n\tls‹000D›rm‹001B›',
  );
  expect(withUnseenSpelled('a\u200b/\u200fb\u00adc\u2028d\u3164e\u{e0041}')).toBe(
    'a‹200B›/‹200F›b‹00AD›c‹2028›d‹3164›e‹E0041›',
  );
});

test('what emoji and joined letters need stays as it is', () => {
  for (const text of ['👩‍🍳 ❤️ 1️⃣', 'می‌خواهم', 'क्‍ष']) expect(withUnseenSpelled(text)).toBe(text);
});
