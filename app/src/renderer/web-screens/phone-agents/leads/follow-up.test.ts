import { expect, test } from 'vitest';
import {
  assessmentDelta,
  daysAheadAtNine,
  dueAtForSave,
  localDateTimeValue,
  localValueToInstant,
} from './follow-up.ts';

const ZONE = 'Asia/Jerusalem';

test('a due time is stored as an instant, and one that was not touched stays as it was', () => {
  const stored = '2026-03-05T07:05:31.250000';
  expect(localDateTimeValue(stored, ZONE)).toBe('2026-03-05T09:05');
  expect(dueAtForSave('2026-03-05T09:05', stored, ZONE)).toBe(stored);
  expect(dueAtForSave('2026-03-05T09:06', stored, ZONE)).toBe('2026-03-05T07:06:00.000Z');
  expect(dueAtForSave('', stored, ZONE)).toBe('');
  expect(dueAtForSave('', '', ZONE)).toBe('');
  expect(localDateTimeValue('soon', ZONE)).toBe('');
});

test.each(['2026-03-27T02:30', '2026-02-30T10:00', '2026-02'])('%s is no time', (value) => {
  expect(() => localValueToInstant(value, ZONE)).toThrow('invalid_local_time');
});

test('"in so many days" counts the days of the calendar', () => {
  const lateInJerusalem = new Date('2026-03-26T21:30:00Z');
  expect(daysAheadAtNine(1, ZONE, lateInJerusalem)).toBe('2026-03-27T09:00');
  expect(daysAheadAtNine(7, ZONE, lateInJerusalem)).toBe('2026-04-02T09:00');
});

test('two assessments are compared, also where one has no score', () => {
  const result = (score: number | undefined, coverage: number, title = 'Need') => ({
    ...{ score, coverage, summary: '', ratings: [], missing_information: [], next_step: '' },
    rubric: { criteria: [{ id: 'need', title }] },
  });
  expect(assessmentDelta(result(55, 80), result(40, 90))).toEqual({
    score: 15,
    coverage: -10,
    sameRubric: true,
  });
  expect(assessmentDelta(result(55, 80), result(undefined, 80, 'Budget'))).toEqual({
    score: undefined,
    coverage: 0,
    sameRubric: false,
  });
  expect(assessmentDelta(result(55, 80), undefined)).toBeUndefined();
});
