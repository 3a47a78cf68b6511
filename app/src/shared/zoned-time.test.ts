import { expect, onTestFinished, test, vi } from 'vitest';
import {
  fromLocalInput,
  localDay,
  partsInZone,
  toLocalInput,
  zoneOffsetAt,
  zoneOrUtc,
} from './zoned-time.ts';

test.each([
  ['Asia/Jerusalem', '2025-01-15T09:00', '2025-01-15T07:00', '2025-01-15T09:00'],
  ['Asia/Kathmandu', '2026-01-01T00:00', '2025-12-31T18:15', '2026-01-01T00:00'],
  // times that don't exist, because the clocks are set forward in spring
  ['Asia/Jerusalem', '2025-03-28T02:30', '2025-03-28T00:30', '2025-03-28T03:30'],
  ['America/New_York', '2025-03-09T02:30', '2025-03-09T06:30', '2025-03-09T01:30'],
  // times that occur twice, because the clocks are set back in autumn
  ['Asia/Jerusalem', '2025-10-26T01:30', '2025-10-25T23:30', '2025-10-26T01:30'],
  ['America/New_York', '2025-11-02T01:30', '2025-11-02T05:30', '2025-11-02T01:30'],
])('in %s, %s is %s UTC', (zone, typed, utc, shown) => {
  const instant = fromLocalInput(typed, zone)!;
  expect([instant, toLocalInput(instant, zone)]).toEqual([new Date(`${utc}Z`), shown]);
});

test('the weekday is that of the zone, and an offset holds no milliseconds', () => {
  const instant = Date.parse('2026-03-07T23:30:15.250Z');
  expect(partsInZone(instant, 'Asia/Tokyo')).toEqual({
    y: 2026,
    m: 3,
    d: 8,
    h: 8,
    mi: 30,
    s: 15,
    weekday: 0,
  });
  expect(zoneOffsetAt(instant, 'America/New_York')).toBe(-5 * 3600_000);
});

test('what is no zone and no time', () => {
  expect(['Mars/Olympus', '', undefined].map(zoneOrUtc)).toEqual(['UTC', 'UTC', 'UTC']);
  expect(fromLocalInput('2026-03-05', 'UTC')).toBeUndefined();
});

test('tomorrow is the next date, also late before a shorter day', () => {
  vi.stubEnv('TZ', 'Europe/Berlin');
  onTestFinished(() => void vi.unstubAllEnvs());
  const now = new Date('2026-03-28T22:30Z');
  expect([localDay(0, now), localDay(1, now)]).toEqual(['2026-03-28', '2026-03-29']);
});
