// The days and networks that the calendar shows, and how the owner moves to other days. Days are those of the time zone
// in the settings of the social hub.
import { partsInZone } from '../../../../shared/zoned-time.ts';
import { networkIds } from '../../kits/social/index.ts';
import { dayList, monthGrid, noonOf, shiftMonth, type Day, type WeekStart } from '../rules/calendar-days.ts';

export const VIEWS = ['day', 'week', 'twoweeks', 'month'] as const;
export type CalendarViewName = (typeof VIEWS)[number];
export const viewNamed = (name: string | null) => VIEWS.find((view) => view === name) ?? 'week';

export interface Window {
  view: CalendarViewName;
  /** A time within the days that are shown. */
  anchor: number;
  /** Whether weeks begin with the anchor's day, because the owner has dragged the calendar. */
  isFree: boolean;
}

export type ShownDay = Day & { inMonth?: boolean };

const DAYS = { day: 1, week: 7, twoweeks: 14 };

export function daysOf({ view, anchor, isFree }: Window, zone: string, weekStart: WeekStart): ShownDay[] {
  if (view === 'month') return monthGrid(anchor, zone, weekStart);
  return dayList(anchor, zone, DAYS[view], isFree || view === 'day' ? undefined : weekStart);
}

/** Moves the shown days by `steps` days, or months in the month view: the owner drags the calendar or a post. */
export function shifted(window: Window, steps: number, zone: string, weekStart: WeekStart): Window {
  const { view, anchor } = window;
  if (!steps) return window;
  if (view === 'month') return { ...window, anchor: shiftMonth(anchor, zone, steps).getTime() };
  const [first] = daysOf(window, zone, weekStart);
  return { ...window, isFree: true, anchor: noonOf(first!, zone, steps) };
}

/** Moves to the next or the previous day, week, two weeks or month. */
export function stepped(window: Window, by: 1 | -1, zone: string): Window {
  const { view, anchor } = window;
  if (view === 'month') return { ...window, anchor: shiftMonth(anchor, zone, by).getTime() };
  return { ...window, anchor: noonOf(partsInZone(anchor, zone), zone, by * DAYS[view]) };
}

const USUAL_ROWS = ['instagram', 'tiktok', 'youtube', 'linkedin', 'facebook'];

/**
 * The networks that get a row: only the filter's network, if one is set. Otherwise the networks of accounts, items and
 * posts, or the usual networks if there are none.
 */
export function rowsOf(filter: string, named: Iterable<string>): string[] {
  if (filter) return [filter];
  const all = new Set(named);
  const known = networkIds.filter((id) => all.has(id));
  return known.length ? known : USUAL_ROWS;
}
