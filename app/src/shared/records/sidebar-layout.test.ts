import { expect, test } from 'vitest';
import { addSection, deleteSection, moveAgent, normalLayout } from './sidebar-layout.ts';

test('a copy of the wrong kinds is brought into form, and what is unknown in it stays', () => {
  const kept = { version: 7, mood: { of: 'spring' }, order: { main: 'odd' }, nav_hidden: [3] };
  const sections = [
    null,
    { id: 'sec_ABC', name: 'Upper case' },
    { id: 'sec_b', name: '  ' },
    { id: 'sec_c', name: ` ${'x'.repeat(80)}`, sort: 'size', collapsed: 1 },
  ];
  expect(
    normalLayout({ ...kept, sections, pinned: 'ben', aliases: 4, group_by: 'x', main_sort: 0, nest: 0 }),
  ).toEqual({
    ...normalLayout(),
    ...kept,
    sections: [{ id: 'sec_c', name: 'x'.repeat(60), sort: 'manual', collapsed: true }],
  });
});

test('a pin keeps the section, a move ends the pin and the old order, a deleted section leaves only pins', () => {
  const sections = [{ id: 'sec_a', name: 'A' }];
  const layout = normalLayout({
    sections,
    placement: { ben: 'sec_a' },
    pinned: ['iris'],
    order: { main: ['iris', 'x'] },
  });
  moveAgent(layout, 'ben', 'pinned');
  moveAgent(layout, 'iris', 'sec_a');
  expect(layout).toMatchObject({
    pinned: ['ben'],
    placement: { ben: 'sec_a', iris: 'sec_a' },
    order: { main: ['x'] },
  });
  deleteSection(layout, 'sec_a');
  expect(layout).toEqual(normalLayout({ pinned: ['ben'], order: { main: ['x'] } }));
});

test('a new section takes the first free number and shows the sections; there is no 31st', () => {
  const layout = normalLayout({
    group_by: 'date',
    sections: [1, 3].map((n) => ({ id: `sec_${n}`, name: `S ${n}` })),
  });
  for (let count = 0; count < 40; count++) addSection(layout, `sec_new${count}`, 'S');
  expect([layout.sections[2]?.name, layout.sections.length, layout.group_by]).toEqual([
    'S 4',
    30,
    'sections',
  ]);
});
