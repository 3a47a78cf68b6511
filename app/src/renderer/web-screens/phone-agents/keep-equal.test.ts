import { expect, test } from 'vitest';
import { keepEqual } from './keep-equal.ts';

test('unchanged parts of a new answer keep their old objects', () => {
  const before = { document: { nodes: [{ id: 'a' }, { id: 'b' }] }, turns: [{ version: 1 }], gone: 1 };
  const copy = (value: unknown) => JSON.parse(JSON.stringify(value)) as typeof before;
  expect(keepEqual(before, copy(before))).toBe(before);

  const grown = copy(before);
  grown.turns.push({ version: 2 });
  const next = keepEqual(before, grown);
  expect(next).toEqual(grown);
  expect(next.document).toBe(before.document);
  expect(next.turns[0]).toBe(before.turns[0]);
});

test.each([
  [{ a: 1, b: 2 }, { a: 1 }],
  [{ a: 1 }, { a: 1, b: undefined }],
  [[], {}],
  [{ a: null }, { a: {} }],
  [
    [1, 2],
    [2, 1],
  ],
  // the order of keys counts, since such objects are compared as text elsewhere
  [
    { a: 1, b: 2 },
    { b: 2, a: 1 },
  ],
])('the change from %j to %j is noticed', (before, next) => {
  const kept = keepEqual(before, next);
  expect(kept).not.toBe(before);
  expect(JSON.stringify(kept)).toBe(JSON.stringify(next));
  expect(Object.keys(kept)).toEqual(Object.keys(next));
});
