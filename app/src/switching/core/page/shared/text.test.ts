import { expect, test } from 'vitest';
import { short } from './text.ts';

test('a shortened text never ends with half a password', () => {
  const name = 'The new password of the bakery’s shop is crumb-4-jobs today';
  for (let length = 42; length < name.length; length++)
    expect(short(name, length)).not.toMatch(/crumb-4-job$|crumb-?4?-?$/);
  expect(short(name, 53)).toMatch(/crumb-4-jobs$/);
  expect(short('  two \n words ')).toBe('two words');
  expect(short('x'.repeat(200))).toHaveLength(120);
});
