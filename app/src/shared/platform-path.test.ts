import { expect, test } from 'vitest';
import { route, segment } from './platform-path.ts';

test('an id stays one segment', () => {
  const resolved = (id: string) => new URL(`https://h/api/x/${segment(id)}/y`).pathname;
  expect(resolved('../a?b#c')).toBe('/api/x/..%2Fa%3Fb%23c/y');
  expect(resolved('%2e%2e')).toBe('/api/x/%252e%252e/y');
  for (const id of ['.', '..']) expect(() => segment(id)).toThrow();
});

test('no value changes a route or its query, and an absent query value goes with its name', () => {
  expect(route`/a/${'b/?c'}/${7}?q=${'x &y=..'}&n=${''}`).toBe('/a/b%2F%3Fc/7?q=x%20%26y%3D..&n=');
  expect(route`/a?b=${undefined}&c=${undefined}&d=${0}&e=${undefined}&f=1`).toBe('/a?d=0&f=1');
  expect(route`/a?b=${undefined}`).toBe('/a');
  expect(() => route`/a/${'..'}`).toThrow();
});
