import { expect, test } from 'vitest';
import { checkedPath, route, segment } from './platform-path.ts';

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
  expect([route`/a#${'b c'}`, route`/a#${''}`]).toEqual(['/a#b%20c', '/a']);
});

test('a path that reads as it leads is answered without its query', () => {
  expect(checkedPath('/api/a/b.png?next=/../x y#z')).toBe('/api/a/b.png');
  expect(checkedPath('/api/a#/../b')).toBe('/api/a');
  for (const path of ['/api/a%2Fb/..c/d../.../100%/%252e%252e', '/api//a'])
    expect(checkedPath(path)).toBe(path);
});

test.each([
  ...['..', '.', '%2e%2E', '.%2e', '%2e', '..%2fb', 'a%2F..', 'a%5c..%5Cb'].map((piece) => `/api/${piece}/x`),
  ...['/api/a/..?x', '/api/a/..#', '/api/a/..\0', '/api/.\t./a', '/api/a b', '/api/a\\b'],
  ...['', 'api/a', '@other.example/api/a', 'https://other.example/'],
])('the path %j is refused', (path) => {
  expect(checkedPath(path)).toBeUndefined();
});
