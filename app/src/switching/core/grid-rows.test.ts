import { expect, test } from 'vitest';
import { fillTable, gridColumns, holdRows, newDeepRecord, wereReadElsewhere } from './grid-rows.ts';

const read = (rows: string[][], more: { stable_ids?: string[]; column_indices?: number[] } = {}) => ({
  headers: ['Item', 'Boxes'],
  rows,
  keys: rows.map((cells) => cells.join()),
  idx: more.stable_ids ?? rows.map(() => ''),
  ...more,
});
const hold = (most = 100) => {
  const deep = newDeepRecord({});
  return { deep, rows: holdRows(deep, [], most, 'page:1') };
};

test('rows with an id are kept once, and get the columns of later reads', () => {
  const { deep, rows } = hold();
  expect(rows.take(read([['Honey', '']], { stable_ids: ['7'], column_indices: [1] }))).toBe(1);
  rows.scope = 'page:2';
  expect(rows.take(read([['', '4']], { stable_ids: ['7'], column_indices: [2] }))).toBe(0);
  rows.close();
  expect(rows.all()).toEqual([['Honey', '4']]);
  expect(deep).toMatchObject({
    duplicates_skipped: 1,
    missing_columns: [],
    partial_column_rows: 0,
    mode: 'dom-only',
  });
});

test('equal rows without ids count as two, and as new ones on the next page unless it begins with all of them', () => {
  const { deep, rows } = hold();
  const twins = read([
    ['Honey', '1'],
    ['Honey', '1'],
  ]);
  expect(rows.take(twins)).toBe(2);
  expect(rows.take(twins)).toBe(0);
  rows.scope = 'page:2';
  expect(rows.take(twins)).toBe(2);
  expect(deep.identity_ambiguous).toBe(true);
  const goods = read([['Honey'], ['Tea']]);
  expect(rows.take(goods)).toBe(2);
  rows.scope = 'page:3'; // the pager says 3, but the page shows the same rows as before
  expect(rows.take(goods)).toBe(0);
  // as after a click on "Load more", which adds rows to the same page
  expect(rows.take(read([['Honey'], ['Tea'], ['Salt']]))).toBe(1);
});

test('the budget ends it, and the wide sample is drawn evenly', () => {
  const { deep, rows } = hold(3);
  rows.take(read([1, 2, 3, 4, 5].map((at) => [`${at}`, 'x'])));
  expect(rows.count).toBe(3);
  expect(deep.stopped_because).toBe('row-budget');
  const many = Array.from({ length: 4000 }, (_, at) => [at % 2 ? 'Sent' : '', String(at)]);
  const [state, number] = gridColumns([{ header: 'State' }, { header: 'No' }], many);
  expect(state).toMatchObject({ distinct_total: 1, values_total: 2000 });
  expect((number!['sample_wide'] as string[]).slice(0, 3)).toEqual(['0', '100', '200']);
});

test('the record of a table keeps as many rows as it had, and gains columns and headers', () => {
  const table = { columns: [{ header: 'Item', kind: 'text' }, {}], rows: [['Honey']] };
  const rows = [
    ['Honey', '4', 'Haifa'],
    ['Salt', '2', 'Jaffa'],
  ];
  const found = { meta_index: 0, deep: newDeepRecord({ missing_columns: [2] }), headers: ['', '', 'Port'] };
  fillTable(table, { ...found, rows });
  expect(table).toMatchObject({
    columns: [{ header: 'Item', kind: 'text', values_total: 2 }, { header: '' }, { header: 'Port' }],
    ...{ rows: [rows[0]], missing_columns: [2] },
  });
  const headless = { columns: [], rows: [['Honey']] };
  fillTable(headless, { ...found, headers: [], rows: [['Honey'], ['Tea'], ['Salt']] });
  expect(headless.columns).toMatchObject([{ header: '', sample_wide: ['Honey', 'Tea', 'Salt'] }]);
  const empty = { columns: [{ header: 'Item' }], rows: [['Honey']] };
  fillTable(empty, { ...found, rows: [] });
  expect(empty).toEqual({ columns: [{ header: 'Item' }], rows: [['Honey']], deep: found.deep });
});

test('only rows of another page count as known: a page that is captured again reads its own again', () => {
  const read = new Map([
    ['Honey', '/items'],
    ['Tea', '/items'],
  ]);
  const known = (rows: string[], url: string) => wereReadElsewhere(rows, read, url);
  expect(known(['Tea', 'Honey'], '/items?order=name')).toBe(true);
  expect(known(['Tea', 'Salt'], '/items?order=name')).toBe(false);
  expect(known(['Tea', 'Honey'], '/items')).toBe(false);
  expect(known([], '/items?order=name')).toBe(false);
});
