import type { Day } from './insight-records.ts';

export const TREND = { width: 800, height: 140 };
/** Space between the highest value and the upper edge. */
const HEADROOM = 12;

export interface Point {
  x: number;
  y: number;
}

/** The chart's lines for conversations and for those with a lead. Both have the same scale, up to the busiest day. */
export function trendLines(daily: Day[]): { runs: Point[]; leads: Point[] } {
  const most = Math.max(1, ...daily.map(({ conversations }) => conversations));
  const line = (valueOf: (day: Day) => number) =>
    daily.map((day, at) => ({
      x: daily.length === 1 ? TREND.width / 2 : (at * TREND.width) / (daily.length - 1),
      y: TREND.height - (valueOf(day) / most) * (TREND.height - HEADROOM),
    }));
  return { runs: line((day) => day.conversations), leads: line((day) => day.with_lead) };
}
