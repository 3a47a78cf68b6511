import { expect, test } from 'vitest';
import { timeLeftText, untilNextMinute } from './time-left.ts';

test.each([
  [30 * 60, '30m'],
  [125 * 60, '2:05'],
  [59 * 60 + 40, '1:00'],
  [59 * 60 + 30, '1:00'],
])('%i seconds read %s, until the moment of the next paint', (seconds, text) => {
  const left = seconds * 1000;
  expect(timeLeftText(left)).toBe(text);
  expect(timeLeftText(left - untilNextMinute(left) + 1)).toBe(text);
  expect(timeLeftText(left - untilNextMinute(left))).not.toBe(text);
});
