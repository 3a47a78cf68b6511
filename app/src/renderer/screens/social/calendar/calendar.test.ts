import { describe, expect, test } from 'vitest';
import { dayKey, hhmm, partsInZone, zonedToDate } from '../../../../shared/zoned-time.ts';
import type { Slot } from '../post-records.ts';
import { dayList } from '../rules/calendar-days.ts';
import { placeOf } from './moved-posts.ts';
import { newTime, timeHere, timeLabel } from './moving.ts';
import { ahead, hasHour, timeOn } from './times.ts';
import { daysOf, rowsOf, shifted, stepped, VIEWS, viewNamed, type Window } from './window.ts';

const newYork = 'America/New_York';
const keys = (window: Window, zone = newYork) => daysOf(window, zone, 1).map(({ key }) => key);
const dayAt = (day: string, zone = newYork) => dayList(new Date(`${day}T17:00Z`), zone, 1)[0]!;
const shown = (at: number | undefined, zone = newYork) => {
  const clock = partsInZone(at!, zone);
  return `${dayKey(clock)} ${hhmm(clock)}`;
};

describe('across both clock changes', () => {
  // the clocks of New York change on March 8 and November 1
  const starts = ['2026-03-01T04:30Z', '2026-10-25T03:30Z', '2026-11-02T04:30Z'].map(Date.parse);
  const windows = starts.flatMap((anchor) =>
    VIEWS.flatMap((view) => [true, false].map((isFree) => ({ anchor, view, isFree }))),
  );

  test.each(windows)('%o shows each day once, also after steps and pulls', (window) => {
    const expectWhole = (now: Window) => {
      const days = keys(now);
      const following = days.map((_, at) =>
        new Date(Date.parse(`${days[0]}T12:00Z`) + at * 86_400_000).toISOString().slice(0, 10),
      );
      expect(days).toEqual(following);
      return days;
    };
    const first = expectWhole(window);
    const next = expectWhole(stepped(window, 1, newYork));
    if (window.view !== 'month') {
      expect(Date.parse(next[0]!) - Date.parse(first.at(-1)!)).toBe(86_400_000);
      expect(expectWhole(shifted(window, 1, newYork, 1)).slice(0, -1)).toEqual(first.slice(1));
    }
    expect(keys(stepped(stepped(window, 1, newYork), -1, newYork))).toEqual(first);
  });

  const post = (at: number) => ({ slot: { at, platform: 'instagram', status: 'planned' } as Slot });
  const nine = post(zonedToDate(2027, 3, 12, 9, 0, newYork).getTime());

  test('a post keeps its clock time, and a skipped one is shown as it will be', () => {
    const to = (day: string, more = {}) => ({ platform: 'instagram', day: dayAt(day), ...more });
    expect(shown(timeHere(nine, to('2027-03-16'), [], newYork))).toBe('2027-03-16 09:00');
    expect(timeHere(nine, to('2027-03-12'), [], newYork)).toBeUndefined();
    expect(timeHere(nine, { ...to('2027-03-12'), platform: 'tiktok' }, [], newYork)).toBe(nine.slot.at);
    const early = post(zonedToDate(2027, 3, 12, 2, 30, newYork).getTime());
    const at = timeHere(early, to('2027-03-14'), [], newYork)!;
    expect(timeLabel(at, to('2027-03-14'), newYork)).toBe('01:30');
    expect([1, 2, 3].map((hour) => hasHour(dayAt('2027-03-14'), hour, newYork))).toEqual([true, false, true]);
    expect(timeHere(early, to('2027-03-14', { hour: 2 }), [], newYork)).toBeUndefined();
  });

  test('in the repeated hour the next quarter never lies in the past', () => {
    for (const now of [Date.parse('2026-11-01T05:50Z'), Date.parse('2026-11-01T06:50Z')]) {
      const soon = ahead(now, now);
      expect(soon - now).toBeGreaterThanOrEqual(15 * 60_000);
      expect(soon - now).toBeLessThan(30 * 60_000);
    }
  });
});

test('a new post takes the suggested time of its cell, else ten o’clock or the hour', () => {
  const day = dayAt('2027-05-04');
  const at = zonedToDate(2027, 5, 4, 18, 30, newYork).getTime();
  const suggestions = [{ platform: 'instagram', at, isOwn: true, posts: 6, window: 'evening' }];
  const time = (platform: string, hour?: number) => newTime({ platform, day, hour }, suggestions, newYork);
  expect(time('instagram')).toEqual({
    at,
    hint: 'From 6 of your posts, the strongest window: Evening',
  });
  expect([time('tiktok'), time(''), time('instagram', 7)].map((one) => shown(one.at).slice(11))).toEqual([
    ...['10:00', '10:00', '07:00'],
  ]);
  const now = zonedToDate(2027, 5, 4, 12, 2, newYork).getTime();
  expect(shown(timeOn(day, 9, 0, newYork, now))).toBe('2027-05-04 12:30');
});

test('rows and views', () => {
  expect(rowsOf('', [])).toEqual(['instagram', 'tiktok', 'youtube', 'linkedin', 'facebook']);
  expect(rowsOf('', ['threads', 'elsewhere', 'instagram'])).toEqual(['instagram', 'threads']);
  expect(rowsOf('elsewhere', ['instagram'])).toEqual(['elsewhere']);
  expect([viewNamed('month'), viewNamed('year'), viewNamed(null)]).toEqual(['month', 'week', 'week']);
});

test.each([
  { to: 'another day', platform: 'instagram', plan: { platform: 'instagram' }, account: 'second' },
  { to: 'a day of the month', platform: '', plan: {}, account: 'second' },
  {
    to: 'a network with one account',
    platform: 'tiktok',
    plan: { platform: 'tiktok', account_id: 'only' },
    account: 'only',
  },
  { to: 'a network whose account must be chosen', platform: 'facebook', plan: undefined, account: '' },
])('a post moved to $to goes out on the account "$account"', ({ platform, plan, account }) => {
  const slot = { platform: 'instagram', account: 'second' } as Slot;
  const hub = {
    areAccountsRead: () => true,
    usualAccount: (network: string) => (network === 'tiktok' ? 'only' : ''),
    isAccountChosen: (network: string, chosen: string) => !!chosen || network !== 'facebook',
  };
  const at = Date.parse('2027-05-04T10:00Z');
  const place = placeOf(slot, at, { platform, day: dayAt('2027-05-04') }, hub);
  expect(place).toEqual({
    platform: platform || 'instagram',
    account,
    ...(plan && { plan: { ...plan, scheduled_at: '2027-05-04T10:00:00.000Z' } }),
  });
  const unread = { ...hub, areAccountsRead: () => false };
  const isElsewhere = !!platform && platform !== 'instagram';
  expect(!placeOf(slot, at, { platform, day: dayAt('2027-05-04') }, unread).plan).toBe(isElsewhere);
});
