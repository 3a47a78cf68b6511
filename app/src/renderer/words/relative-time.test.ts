import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { serverDate } from '../shared/platform-time.ts';
import { fmtDate, messageTime, relTime } from './relative-time.ts';

// a zone far from UTC, so that a time wrongly read as local is noticed
beforeAll(() => void vi.stubEnv('TZ', 'Asia/Tokyo'));
afterAll(() => void vi.unstubAllEnvs());

test.each([
  ['2026-12-04T16:38:25.85', '2026-12-04T16:38:25.850Z'],
  [' 2026-12-04 16:38:25 ', '2026-12-04T16:38:25.000Z'],
  ['2026-12-04T16:38:25Z', '2026-12-04T16:38:25.000Z'],
  ['2026-12-04T16:38:25+02:00', '2026-12-04T14:38:25.000Z'],
  ['2026-12-04T16:38:25-0530', '2026-12-04T22:08:25.000Z'],
  ['2026-12-04', '2026-12-04T00:00:00.000Z'],
  [1000, '1970-01-01T00:00:01.000Z'],
  ['', null],
  [undefined, null],
  ['room 12', null],
])('the platform’s time %j is %s', (written, utc) => {
  expect(serverDate(written).toJSON()).toBe(utc);
});

test.each([
  ['2026-11-30T15:05:00', /^12:05\sAM$/],
  ['2026-11-30T14:59:00', /^Yesterday$/],
  ['2026-11-29T14:59:00', /^Nov 29$/],
  ['2026-12-02T03:00:00', /^Dec 2$/],
  ['2025-12-01T03:00:00', /^Dec 1$/],
  ['no time', /^$/],
  [null, /^$/],
])('%s is told by the owner’s calendar', (time, told) => {
  expect(relTime(time, new Date('2026-12-01T09:00:00+09:00'))).toMatch(told);
});

test.each([
  ['2026-11-30T15:05:00Z', /^12:05\sAM$/],
  ['2026-11-30T14:59:00Z', /^Nov 30 11:59\sPM$/],
  ['2025-12-01T03:00:00Z', /^Dec 1, 2025 12:00\sPM$/],
])('a message of %s says no more of its day than is needed', (time, told) => {
  expect(messageTime(Date.parse(time), new Date('2026-12-01T09:00:00+09:00'))).toMatch(told);
});

test.each<[string, Intl.DateTimeFormatOptions | undefined, string]>([
  ['2026-12-04T16:38:25', undefined, 'Dec 5, 2026, 1:38 AM'],
  ['2026-12-04', undefined, 'Dec 4, 2026'],
  ['2026-12-04', { dateStyle: 'long', timeStyle: 'short', timeZone: 'America/New_York' }, 'December 4, 2026'],
  ['next week', undefined, 'next week'],
  ['', undefined, ''],
])('a screen shows the time "%s"', (value, options, shown) => {
  expect(fmtDate(value, options).replace(/\s/g, ' ')).toBe(shown);
});
