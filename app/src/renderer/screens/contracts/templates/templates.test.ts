import { describe, expect, test } from 'vitest';
import type { Template } from '../records.ts';
import { selectTracked } from '../dates/milestones.ts';
import { compareSpecs, valueText } from './compare.ts';
import { parseCsv } from './csv-reader.ts';
import { csvEntries, csvExample, csvTargets, firstMapping } from './mapping.ts';

describe('a customer spreadsheet', () => {
  test.each([
    [
      'a;b,c;d\r1;2;3\n\n',
      [
        ['a', 'b,c', 'd'],
        ['1', '2', '3'],
      ],
    ],
    [
      'a,b;c\n1,2',
      [
        ['a', 'b;c'],
        ['1', '2'],
      ],
    ],
    ['\ufeffName\r\n"x, ""y""\nz"', [['Name'], ['x, "y"\nz']]],
    [
      'a\tb\n 1\t',
      [
        ['a', 'b'],
        [' 1', ''],
      ],
    ],
  ])('%j is read as it stands', (text, [headers, ...rows]) => {
    expect(parseCsv(text)).toEqual({ headers, rows });
  });

  const many = (rows: number) => `a\n${'1\n'.repeat(rows)}`;
  test.each([
    ['invalid_csv', 'a,b\n1'],
    ['invalid_csv', 'a,\n1,2'],
    ['invalid_csv', 'a\n"open'],
    ['invalid_csv', 'a\n"x"y'],
    ['invalid_csv', 'a\nx"y"'],
    ['invalid_csv', 'a\n "x"'],
    ['bulk_size_invalid', 'a'],
    ['bulk_size_invalid', many(201)],
    ['bulk_file_too_large', 'a'.repeat(1_048_577)],
  ])('%s is refused', (code, text) => {
    expect(() => parseCsv(text)).toThrow(code);
    expect(parseCsv(many(200)).rows).toHaveLength(200);
  });
});

const template = {
  name: 'Bread, daily',
  spec: {
    recipients: [{ id: 'r', name: '', email: '', role: 'signer', order: 1, slot_label: 'Customer' }],
    fields: [
      { id: 'paid', type: 'checkbox', label: 'Paid' },
      { id: 'copy', type: 'text', label: 'Copy', linked_to: 'x' },
      { id: 'sign', type: 'signature', label: 'Sign' },
    ],
  },
} as unknown as Template;

test('the sample file maps itself, and a row becomes an entry; a box takes only yes or no', () => {
  const targets = csvTargets(template);
  expect(targets.map(({ key }) => key)).toEqual(['title', 'r:name', 'r:email', 'field:paid']);
  const sheet = parseCsv(csvExample(template, targets));
  const mapping = firstMapping(targets, sheet);
  expect(Object.values(mapping)).toEqual(['0', '1', '2', '3']);
  const [entry] = csvEntries(template, targets, sheet, mapping);
  expect(entry).toMatchObject({
    title: 'Bread, daily',
    recipients: [{ name: 'Customer' }],
    prefill: { paid: false },
  });

  const given = (cell: string) =>
    csvEntries(template, targets, { headers: ['Paid'], rows: [[cell]] }, { 'field:paid': '0' });
  expect(given('TRUE')[0]!.prefill).toEqual({ paid: true });
  expect(() => given('yes')).toThrow('invalid_checkbox:2:Paid');
  expect(firstMapping(targets, { headers: ['title', 'title'], rows: [] }).title).toBe('');
});

test('revisions differ by what a contract would, not by how a field came about', () => {
  const field = { id: 'a', label: 'Name', x: 0.125, review_status: 'pending' };
  const older = { title: 'Old', fields: [field, { id: 'gone' }], recipients: [] };
  const current = {
    title: 'New',
    fields: [{ ...field, x: 0.2, review_status: 'accepted' }],
    recipients: [{ id: 'r', slot_label: 'Customer' }],
  };
  expect(
    compareSpecs(older, current).map(({ area, kind, label, keys }) => [area, kind, label, keys]),
  ).toEqual([
    ['title', undefined, '', []],
    ['fields', 'changed', 'Name', ['x']],
    ['fields', 'removed', 'gone', []],
    ['recipients', 'added', 'Customer', []],
  ]);
  expect([
    valueText('x', 0.125, String),
    valueText('page', 0, String),
    valueText('condition', {}, String),
  ]).toEqual(['12.5%', '1', undefined]);
});

test('dates that need somebody come first, and an end that has passed matches nothing', () => {
  const tracked = (title: string, ...milestones: [kind: string, date: string][]) => ({
    id: title,
    title,
    today: '2026-03-10',
    state: 'active',
    milestones: milestones.map(([kind, date]) => ({ kind, date, title: '' })),
  });
  const all = [
    tracked('quiet'),
    tracked('over', ['end', '2026-03-01']),
    tracked('soon', ['end', '2026-04-09']),
    tracked('later', ['end', '2026-04-10']),
    tracked('late', ['obligation', '2026-03-01']),
  ];
  const titles = (filter: Parameters<typeof selectTracked>[1]) =>
    selectTracked(all, filter).map(({ title }) => title);
  expect(titles('due')).toEqual(['late']);
  expect(titles('upcoming')).toEqual(['soon']);
  expect(titles('all')).toEqual(['late', 'soon', 'later', 'over', 'quiet']);
});
