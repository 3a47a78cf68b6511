import { expect, test } from 'vitest';
import { blankRow, changesOf, rowsAfter, rowsOf, type ShiftRow } from './shift-rows.ts';

const zone = 'Asia/Jerusalem';
const date = '2025-01-15';
const night = {
  id: 'n',
  start_at: '2025-01-15T20:00:00Z',
  end_at: '2025-01-16T04:00:00Z',
  break_minutes: 30,
};
const open = { id: 'o', start_at: '2025-01-15T06:00:00Z', end_at: '', break_minutes: 0 };
const [nightRow, openRow] = rowsOf({ entries: [night, open] }, zone) as [ShiftRow, ShiftRow];
const added = { ...blankRow('new-1'), start: '09:00', end: '09:00', brk: '' };

const bodies = (...rows: ShiftRow[]) => changesOf(rows, date, zone)?.map(({ kind, body }) => [kind, body]);

test.each<[string, ShiftRow[], unknown]>([
  ['nothing for what stayed, and for a blank row', [nightRow, openRow, blankRow('new-0')], []],
  [
    'the exit too when a new entry moves it to another day',
    [{ ...nightRow, start: '05:00' }],
    [['change', { start_at: '2025-01-15T03:00:00+00:00', end_at: '2025-01-15T04:00:00+00:00' }]],
  ],
  [
    'the entry alone when the exit stays, and for a shift that is open',
    [
      { ...nightRow, start: '21:00' },
      { ...openRow, start: '07:00' },
    ],
    [
      ['change', { start_at: '2025-01-15T19:00:00+00:00' }],
      ['change', { start_at: '2025-01-15T05:00:00+00:00' }],
    ],
  ],
  [
    'removals first and additions last, over midnight where the exit isn’t later',
    [added, { ...openRow, end: '12:00' }, { ...nightRow, removed: true }],
    [
      ['remove', {}],
      ['change', { end_at: '2025-01-15T10:00:00+00:00' }],
      [
        'add',
        { start_at: '2025-01-15T07:00:00+00:00', end_at: '2025-01-16T07:00:00+00:00', break_minutes: 0 },
      ],
    ],
  ],
  [
    'nothing at all when one row can’t be read',
    [
      { ...openRow, removed: true },
      { ...nightRow, end: '' },
    ],
    undefined,
  ],
  ['nothing for half a minute', [{ ...nightRow, brk: '1.5' }], undefined],
])('a save sends %s', (_what, rows, expected) => {
  expect(bodies(...rows)).toEqual(expected);
});

test('after half a save the fresh day carries the edits that weren’t sent', () => {
  const rows = [{ ...openRow, removed: true }, { ...nightRow, brk: '45' }, added];
  const [removal] = changesOf(rows, date, zone)!;
  const fresh = { entries: [{ ...night, end_at: '2025-01-16T05:00:00Z' }] };
  const left = rowsAfter(rows, [removal!], zone, fresh as never);
  expect(left.map(({ key, brk }) => [key, brk])).toEqual([
    ['n', '45'],
    ['new-1', ''],
  ]);
  expect(rowsAfter(rows, [removal!], zone).map(({ key }) => key)).toEqual(['n', 'new-1']);
});
