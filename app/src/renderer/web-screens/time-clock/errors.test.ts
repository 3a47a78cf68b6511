import { expect, test } from 'vitest';
import { errorFromAnswer, timeClockErrorText } from './errors.ts';
import { listOf } from './request.ts';

test.each([
  [422, { detail: 'period_locked' }, 'This month is locked. Unlock it to make changes.'],
  [422, { detail: [{ loc: ['body', 'name'] }] }, 'Some details are not valid.'],
  [400, undefined, 'Something went wrong. Try again.'],
  [400, { detail: { code: 'email_invalid' } }, 'Some details are not valid.'],
  [404, { detail: 'link_invalid' }, 'This link no longer works.'],
  [409, { detail: { code: 'entry_overlaps' } }, 'This overlaps another shift.'],
  [429, { detail: 'slow_down' }, 'Too many tries. Wait a minute and try again.'],
  [401, {}, 'Sign in again to continue.'],
  [500, 'text', 'Something went wrong. Try again.'],
])('%d with %j says "%s"', (status, answer, sentence) => {
  expect(timeClockErrorText(errorFromAnswer(status, answer))).toBe(sentence);
});

test('the refused fields are named once, and an answer without its list has failed', () => {
  const items = [['body', 'name'], ['body', 'name'], ['body'], ['body', 'schedule', 2]];
  expect(errorFromAnswer(422, { detail: items.map((loc) => ({ loc })) }).fields).toEqual([
    'name',
    'schedule',
  ]);
  expect(listOf({ items: [1] }, 'sites')).toEqual([1]);
  expect(() => listOf(undefined, 'sites')).toThrow('unreadable');
  expect(timeClockErrorText(new TypeError('x'))).toBe('No connection. Try again.');
});
