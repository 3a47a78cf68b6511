import { expect, test } from 'vitest';
import { conversationSections, patchForMove } from './conversation-sections.ts';

const groups = [
  { id: 'quotes', name: 'Quotes' },
  { id: 'empty', name: 'Empty' },
];

test('every conversation stands in exactly one section, in the order it came', () => {
  const sections = conversationSections(
    [
      { id: 'loose' },
      { id: 'grouped', group: 'quotes' },
      { id: 'pinned in a group', group: 'quotes', pinned: true },
      { id: 'of a deleted group', group: 'gone' },
    ],
    groups,
  );
  expect(sections.map(({ key, items, bare }) => [key, items.map(({ id }) => id), Boolean(bare)])).toEqual([
    ['pinned', ['pinned in a group'], false],
    ['g:quotes', ['grouped'], false],
    ['g:empty', [], false],
    ['rest', ['loose', 'of a deleted group'], false],
  ]);
  expect(conversationSections([{ id: 'loose' }], [])).toMatchObject([{ key: 'rest', bare: true }]);
});

test.each([
  [{ group: 'quotes' }, 'pinned', { pinned: true }],
  [{ pinned: true }, 'pinned', null],
  [{ group: 'quotes' }, 'g:quotes', null],
  [{ group: 'quotes', pinned: true }, 'g:quotes', { group: 'quotes', pinned: false }],
  [{ group: 'quotes' }, 'rest', { group: '' }],
  [{}, 'rest', null],
] as const)('%j moved to %s changes %j', (conv, target, patch) => {
  expect(patchForMove({ id: 'one', ...conv }, target)).toEqual(patch);
});
