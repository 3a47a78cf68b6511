import { expect, test } from 'vitest';
import { beginGridWalk, pagerRefusal, type FoundGrid, type GridEntry } from './grid-walk.ts';

const settings = { rowsPerGrid: 100, scrollStepsPerGrid: 4, pagesPerGrid: 3, probe: true };
const next = { dir: 'next', label: 'Next', href: '' };

/** Starts reading a list that shows three rows. */
function walking(pager?: object, given: { scroll?: object; horizontal?: object; probe?: boolean } = {}) {
  const grid = { meta_index: 0, headers: ['No'], rows_in_dom: 3, pager, stopped_because: '', ...given };
  const around = { hasTime: true, isRunning: true, wasSealLost: false };
  const walk = beginGridWalk(grid as unknown as GridEntry, 'https://shop.example/orders', {
    settings: { ...settings, probe: given.probe ?? true },
    hasTime: () => around.hasTime,
    isRunning: () => around.isRunning,
    wasSealLost: () => around.wasSealLost,
  });
  return { walk, around };
}
const read = (idx: string[], column_coordinates = 'static') =>
  ({ idx, column_coordinates, headers: ['No'], rows: idx.map((one) => [one]), keys: idx }) as FoundGrid;

test('a grid is scrolled that has a scroller, or more rows than it shows and no pager, until two steps show nothing new', () => {
  expect(walking({ total_reported: 3, candidates: [] }).walk.isScrolled).toBe(false);
  expect(walking({ total_reported: 480, candidates: [next] }).walk.isScrolled).toBe(false);
  expect(walking({ total_reported: 480, candidates: [] }).walk.isScrolled).toBe(true);
  const { walk, around } = walking(undefined, { scroll: {} });
  expect(walk.isScrolled).toBe(true);
  for (const added of [0, 5, 0]) {
    walk.noteStep(true);
    walk.noteBelow(added);
    expect(walk.mayScroll()).toBe(true);
  }
  around.wasSealLost = true;
  expect(walk.mayScroll()).toBe(false);
  around.wasSealLost = false;
  walk.noteBelow(0);
  expect(walk.mayScroll()).toBe(false);
});

test.each<[string, { isSealed?: boolean; isKnown?: boolean; probe?: boolean }, string]>([
  ['without a seal', { isSealed: false }, 'no-seal'],
  ['in a capture that presses nothing', { probe: false }, 'probe-off'],
  ['whose rows were all read in another order', { isKnown: true, isSealed: false }, 'rows-read-before'],
  ['else', {}, ''],
])('the pages of a grid %s', (_case, { isSealed = true, isKnown = false, probe = true }, refusal) => {
  const { walk } = walking({ candidates: [next] }, { probe });
  expect(walk.beginPages(isSealed, isKnown)).toBe(refusal);
  expect(walk.deep).toMatchObject({ stopped_because: refusal, mode: refusal ? 'none' : 'pages' });
});

test('pages are turned until one has nothing new, the budget is spent, or the control may not be clicked', () => {
  const { walk } = walking({ candidates: [next], current: 1 });
  walk.noteScope(2);
  expect(walk.notePage(20, 0)).toBe('');
  expect(walk.deep.page_identity_unconfirmed).toBe(false);
  walk.noteScope(2);
  expect(walk.deep.page_identity_unconfirmed).toBe(true);
  expect(walk.notePage(0, 1)).toBe('paging-post-blocked');
  expect(walk.notePage(0, 0)).toBe('no-new-rows');
  expect(walk.mayTurnNext()).toBe(false);
  walk.endPages();
  expect(walk.deep.stopped_because).toBe('page-budget');
  walk.endPages('no-next-control');
  expect(walk.deep.stopped_because).toBe('page-budget');
  walk.endPages('seal-lost');
  expect(walk.deep.stopped_because).toBe('seal-lost');

  const isOffLimits = (address: string) => address.includes('delete');
  expect(pagerRefusal(next, isOffLimits)).toBe('');
  expect(pagerRefusal({ ...next, label: 'Save and next' }, isOffLimits)).toBe('label-refused');
  expect(pagerRefusal({ ...next, href: '/orders?delete=7' }, isOffLimits)).toBe('pager-url-refused');
});

test('columns are only joined for the same rows, and missing ones cause a warning', () => {
  const { walk, around } = walking(undefined, { horizontal: {} });
  const first = read(['1', '2']);
  const across = () => walk.deep.horizontal_stopped_because;
  expect(walk.fitsBeside(read(['3', '4']), first)).toBe(true);
  expect(walk.fitsBeside(read(['3', '3']), first)).toBe(false);
  expect(across()).toBe('row-identity-missing');
  expect(walk.fitsBeside(read(['1', '2'], 'unknown'), first)).toBe(false);
  expect(across()).toBe('column-coordinates-missing');
  expect(walk.fitsBeside(read(['1', '2'], 'declared'), first)).toBe(false);
  expect(across()).toBe('column-coordinates-changed');
  expect(walk.mayStepAcross()).toBe(true);
  around.hasTime = false;
  expect(walk.mayStepAcross()).toBe(false);
  expect(across()).toBe('time');
  walk.rows.take(first);
  expect(walk.close()).toEqual(['grid_columns_incomplete']);
  expect(walk.deep).toMatchObject({ stopped_because: 'time', mode: 'dom-only', rows_captured: 2 });
});

test('without a "next" control each page number is clicked once, and a list with fewer rows than it reports causes a warning', () => {
  const { walk } = walking({ total_reported: 60, candidates: [next] });
  const showing = (numbers: string, current = 0) =>
    ({
      current,
      candidates: numbers.split(' ').map((label) => ({ dir: 'page', label })),
    }) as GridEntry['pager'];
  const windows = ['1 2 3 6', '1 2 3 6', '1 2 3 4 6', '1 3 4 5 6', '1 4 5 6', '1 4 5 6'];
  expect(windows.map((numbers) => walk.nextIn(showing(numbers))?.page)).toEqual([2, 3, 4, 5, 6, undefined]);
  const { walk: other } = walking({ candidates: [next] });
  expect(other.nextIn({ candidates: [next] } as GridEntry['pager'])).toBe(next);
  expect(other.nextIn(showing('1 2 3'))).toBeUndefined(); // without a "next" control, this is the last page
  walk.rows.take(read(['1', '2']));
  expect(walk.close()).toEqual(['grid_rows_missing (2/60)']);
  expect(walk.deep.stopped_because).toBe('total-not-reached');
  // rows without ids cause no warning if the list's total is right
  for (const [total_reported, warnings] of [
    [2, []],
    [0, ['grid_identity_or_row_limit']],
  ] as const) {
    const { walk: unnamed } = walking({ total_reported, candidates: [next] });
    unnamed.beginPages(true, false);
    unnamed.rows.take({ ...read(['', '']), keys: ['1', '2'] });
    expect(unnamed.close()).toEqual(warnings);
  }
});
