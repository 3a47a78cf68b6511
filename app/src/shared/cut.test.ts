import { expect, test } from 'vitest';
import { cut } from './cut.ts';

test.each([
  ['abcdef', 3, 'abc'],
  ['ab🙂c', 3, 'ab'],
  ['ab🙂c', 4, 'ab🙂'],
  [undefined, 3, ''],
  [12345, 2, '12'],
])('%s cut to %i is "%s"', (value, most, expected) => {
  expect(cut(value, most)).toBe(expected);
});
