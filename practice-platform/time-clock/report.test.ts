import { expect, test } from 'vitest';
import { monthOf } from './report.ts';
import type { Clock, Employee } from './records.ts';
import { ruleSets } from './rule-sets.ts';

test('the week’s overtime counts its days before the 1st, and Sundays', () => {
  const { params: rules } = ruleSets.find(({ id }) => id === 'us_flsa')!;
  const employee = { id: 'lena', pay_type: 'hourly', hourly_rate_cents: 100 } as Employee;
  // Sunday, June 28, to Thursday, July 2: nine hours a day
  const entries = [28, 29, 30, 31, 32].map((day) => {
    const start = Date.UTC(2026, 5, day, 8);
    return { id: String(day), employee_id: 'lena', start, end: start + 9 * 3_600_000, break_minutes: 0 };
  });
  const clock = { entries, absences: [], settings: { rules, timezone: 'UTC' } } as unknown as Clock;
  expect(monthOf(clock, employee, '2026-07').totals).toMatchObject({
    worked_minutes: 18 * 60,
    buckets: { '1': 13 * 60, '1.5': 5 * 60 },
  });
});
