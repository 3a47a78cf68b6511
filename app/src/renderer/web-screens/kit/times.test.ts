import { expect, test } from 'vitest';
import {
  formatDateOrDash,
  formatDay,
  formatMessageTime,
  formatPlatformTime,
  relativeAge,
  weekdayName,
} from './times.ts';

const plain = (text: string) => text.replace(/\s/g, ' ');

test('a time without a zone is read as UTC, and a text that is no time is shown unchanged', () => {
  const there = (value: string) =>
    new Intl.DateTimeFormat('en', { dateStyle: 'medium', timeStyle: 'short' }).format(new Date(value));
  expect(formatPlatformTime('2025-01-05 08:00:00', 'en')).toBe(there('2025-01-05T08:00:00Z'));
  expect(formatPlatformTime('2025-01-05T08:00:00+02:00', 'en')).toBe(there('2025-01-05T06:00:00Z'));
  expect(formatPlatformTime(' n/a ', 'en')).toBe('n/a');
  expect(['2026-12-04', 'soon'].map((day) => formatDay(day, 'en'))).toEqual(['Dec 4, 2026', 'soon']);
  expect([formatDateOrDash('', 'en'), formatDateOrDash('soon', 'en')]).toEqual(['—', '—']);
  expect([weekdayName(0, 'en', 'short'), weekdayName(6, 'en')]).toEqual(['Mon', 'Sunday']);
});

test('a message shows its time today, and its day before that', () => {
  const now = new Date(2026, 4, 6, 18);
  const iso = (date: Date) => date.toISOString();
  expect(plain(formatMessageTime(iso(new Date(2026, 4, 6, 9, 5)), 'en', now))).toBe('09:05 AM');
  expect(formatMessageTime(iso(new Date(2026, 3, 30, 9, 5)), 'en', now)).toBe('Apr 30');
  expect(formatMessageTime('yesterday, 08:00', 'en', now)).toBe('08:00');
});

test.each([
  [0, 'today'],
  [1, 'yesterday'],
  [45, 'last month'],
  [400, 'last year'],
  [800, '2 years ago'],
])('%i days ago is %s', (days, words) => {
  const now = Date.parse('2026-06-01T12:00:00Z');
  expect(relativeAge(new Date(now - days * 86_400_000).toISOString(), 'en', now)).toBe(words);
});
