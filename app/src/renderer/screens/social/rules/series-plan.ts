// The rules for a series, which puts many pieces of content (items) on the calendar, one every few days.
import { dayKey, partsInZone } from '../../../../shared/zoned-time.ts';
import { noonOf } from './calendar-days.ts';

const STAGES = ['idea', 'production', 'review', 'approved', 'scheduled'];
export const SERIES_MAX = 200;

/** Tomorrow's date in the time zone. */
export const defaultStartDate = (zone: string, now = Date.now()) =>
  dayKey(partsInZone(noonOf(partsInZone(now, zone), zone, 1), zone));

/** `count` dates, beginning with `first`. Empty if `first` is no date. */
export function seriesDates(first: string, count: number, everyDays = 1): string[] {
  const [found, y, m, d] = /^(\d{4})-(\d\d)-(\d\d)$/.exec(first) ?? [];
  if (!found || !(count > 0)) return [];
  const step = Math.max(1, Math.floor(everyDays) || 1);
  return Array.from({ length: count }, (_, at) =>
    new Date(Date.UTC(Number(y), Number(m) - 1, Number(d) + at * step)).toISOString().slice(0, 10),
  );
}

/** The items that can be planned, sorted with "Episode 9" before "Episode 10". */
export const seriesCandidates = <Item extends { stage: string; title: string }>(items: readonly Item[]) => {
  const { compare } = new Intl.Collator(undefined, { numeric: true, sensitivity: 'base' });
  return items
    .filter(({ stage }) => STAGES.includes(stage))
    .sort((one, other) => compare(one.title, other.title));
};

/** The picked ids in the candidates' order. */
export const orderedPick = (candidates: readonly { id: string }[], picked: readonly string[]) =>
  candidates.map(({ id }) => id).filter((id) => picked.includes(id));
