import { expect, test } from 'vitest';
import { openLog } from './log.ts';

test('an answer that arrives twice is shown once, unless the second comes much later', () => {
  let now = 0;
  const log = openLog(() => now);
  expect(log.add('answer', 'Done.\n- One', { message: 'm1' })).toBe('added');
  expect(log.add('step', 'Approved')).toBe('added');
  now = 60_000;
  expect(log.add('answer', '**Done.** - One')).toBe('told');
  expect(log.add('answer', 'Other words', { message: 'm1' })).toBe('told');
  now = 100_000;
  expect(log.add('answer', 'Done. - One')).toBe('added');
  expect(log.add('answer', ' <br> ')).toBe('empty');
  expect(log.rows()[0]).toMatchObject({ text: 'Done. - One', full: 'Done.\n- One' });
});

test('answers in the same words to two questions are both shown', () => {
  const log = openLog();
  log.add('answer', 'Yes.');
  expect(log.add('answer', 'Yes.', { message: 'm1' })).toBe('told');
  log.add('you', 'And today?');
  expect(log.add('answer', 'Yes.', { message: 'm2' })).toBe('added');
});

test('the newest 161 rows stay', () => {
  const log = openLog();
  for (let index = 1; index <= 200; index++) log.add('you', `Line ${index}`);
  expect([log.rows().length, log.rows()[0]?.text]).toEqual([161, 'Line 40']);
});
