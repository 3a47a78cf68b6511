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
const [dayRow] = rowsOf({ entries: [{ ...open, end_at: '2025-01-15T10:00:00Z' }] }, zone) as [ShiftRow];
const added = { ...blankRow('new-1'), start: '09:00', end: '09:00', brk: '' };

const bodies = (...rows: ShiftRow[]) => changesOf(rows, date, zone)?.map(({ kind, body }) => [kind, body]);

test.each<[string, ShiftRow[], unknown]>([
  ['nothing for what stayed, and for a blank row', [nightRow, openRow, blankRow('new-0')], []],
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
    'an entry after midnight as one of the next day, when the night ends then',
    [{ ...nightRow, start: '00:30' }],
    [['change', { start_at: '2025-01-15T22:30:00+00:00' }]],
  ],
  [
    'both times of that night after midnight, and those of the morning on the day itself',
    [
      { ...nightRow, start: '00:30', end: '07:00' },
      { ...nightRow, start: '08:00', end: '16:00' },
    ],
    [
      ['change', { start_at: '2025-01-15T22:30:00+00:00', end_at: '2025-01-16T05:00:00+00:00' }],
      ['change', { start_at: '2025-01-15T06:00:00+00:00', end_at: '2025-01-15T14:00:00+00:00' }],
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
  ['nothing for an entry after the exit', [{ ...dayRow, start: '13:00' }], undefined],
  ['nothing for half a minute', [{ ...nightRow, brk: '1.5' }], undefined],
])('a save sends %s', (_what, rows, expected) => {
  expect(bodies(...rows)).toEqual(expected);
});

// if the end of a shift moved along with its start, too many or too few hours would be paid
test.each([
  ['the night in which the clocks go back', '2025-10-25T20:00:00Z', '2025-10-25T23:30:00Z', '2025-10-25'],
  ['a shift of 26 hours', '2025-01-15T06:00:00Z', '2025-01-16T08:00:00Z', date],
])('a corrected entry leaves the moment of the exit alone: %s', (_what, start_at, end_at, day) => {
  const [row] = rowsOf({ entries: [{ id: 'x', start_at, end_at, break_minutes: 0 }] }, zone) as [ShiftRow];
  const body = changesOf([{ ...row, start: '08:30' }], day, zone)?.[0]?.body;
  expect(Object.keys(body ?? {})).toEqual(['start_at']);
});

test('after half a save the fresh day carries the edits that weren’t sent', () => {
  const rows = [{ ...openRow, removed: true }, { ...nightRow, brk: '45' }, added];
  const [removal] = changesOf(rows, date, zone)!;
  const fresh = { entries: [{ ...night, end_at: '2025-01-16T05:00:00Z' }] };
  const left = rowsAfter(rows, [removal!], zone, fresh as never);
  expect(left.map(({ key, end, brk }) => [key, end, brk])).toEqual([
    ['n', '07:00', '45'],
    ['new-1', '09:00', ''],
  ]);
  expect(rowsAfter(rows, [removal!], zone).map(({ key }) => key)).toEqual(['n', 'new-1']);
});
