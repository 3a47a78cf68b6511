import { expect, test } from 'vitest';
import {
  hasFurtherConditions,
  newEngagement,
  numericCondition,
  withoutFurtherConditions,
} from './audience-filters.ts';

test.each([
  ['lead_score', '10', '5', undefined],
  ['lead_score', '', '5,5', { field: 'lead_score', max: '5.5' }],
  [' lead_score ', '0', '', { field: 'lead_score', min: '0' }],
  ['lead_score', '1e', '5', undefined],
  ['lead_score', '', '', undefined],
  [' ', '1', '2', undefined],
])('"%s" from "%s" to "%s"', (field, min, max, condition) => {
  expect(numericCondition(field, min, max)).toEqual(condition);
});

test('a new activity condition spans 30 days', () => {
  expect(newEngagement(Date.parse('2026-01-31T23:00Z'))).toMatchObject({
    start: '2026-01-02',
    end: '2026-01-31',
  });
});

test('conditions that have no control here are kept until the owner drops them', () => {
  const filters = { status: 'any', channel: 'email', field_equals: { town: 'Haifa' } };
  expect(hasFurtherConditions(filters)).toBe(true);
  expect(withoutFurtherConditions(filters)).toEqual({ status: 'any', channel: 'email' });
});
