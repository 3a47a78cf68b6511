import { expect, test } from 'vitest';
import { segment } from './platform-path.ts';

test('an id stays one segment', () => {
  const resolved = (id: string) => new URL(`https://h/api/x/${segment(id)}/y`).pathname;
  expect(resolved('../a?b#c')).toBe('/api/x/..%2Fa%3Fb%23c/y');
  expect(resolved('%2e%2e')).toBe('/api/x/%252e%252e/y');
  for (const id of ['.', '..']) expect(() => segment(id)).toThrow();
});
