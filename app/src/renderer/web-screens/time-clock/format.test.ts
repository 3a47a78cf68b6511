import { expect, test } from 'vitest';
import {
  formatDateRange,
  formatMinutes,
  formatCents,
  formatPhone,
  formatSince,
  formatWallTime,
  isMonthKey,
  zonedToInstant,
} from './format.ts';

const plain = (text: string) => text.replace(/[\u00a0\u202f\u2009]/g, ' ');

test('the wall clock of the business gives the instant, also where the clock changes', () => {
  const jerusalem = (date: string, time: string) => zonedToInstant(date, time, 'Asia/Jerusalem');
  expect(jerusalem('2025-01-15', '9:00')).toBe('2025-01-15T07:00:00+00:00');
  expect(jerusalem('2025-03-28', '02:30')).toBe('2025-03-28T00:30:00+00:00');
  expect(zonedToInstant('2025-01-15', '09:00', 'Not/AZone')).toBe('2025-01-15T09:00:00+00:00');
  expect([jerusalem('', '09:00'), jerusalem('2025-01-15', '')]).toEqual(['', '']);
});

test('times and dates read as the language writes them, and no zone moves a date', () => {
  const since = (instant: string) => plain(formatSince(instant, 'en', 'Asia/Jerusalem', '2025-03-27'));
  expect([since('2025-03-27T05:05:00'), since('2025-03-26T21:00:00Z')]).toEqual([
    '7:05 AM',
    'Wed, Mar 26, 11:00 PM',
  ]);
  expect([formatWallTime('8:30:00', 'de'), formatWallTime('soon', 'de')]).toEqual(['8:30', '']);
  expect(plain(formatDateRange('2025-03-01', '2025-03-03', 'en'))).toBe('Mar 1 – 3, 2025');
  expect(['2025-13', '2025-1', '2025-12'].map(isMonthKey)).toEqual([false, false, true]);
});

test('figures', () => {
  expect([125, -30, 0, 59.6, 60_000].map((minutes) => formatMinutes(minutes, 'en'))).toEqual([
    '2:05',
    '-0:30',
    '0:00',
    '1:00',
    '1,000:00',
  ]);
  expect([formatCents(4550, 'ils', 'en'), plain(formatCents(4550, 'COIN', 'en'))]).toEqual([
    '₪45.50',
    '45.50 COIN',
  ]);
  expect(
    ['+972 50-123-4567', '+972-3-1234567', '+1 (212) 555-0100', ' +44 20 7946 '].map(formatPhone),
  ).toEqual(['050-123-4567', '03-123-4567', '(212) 555-0100', '+44 20 7946']);
});
