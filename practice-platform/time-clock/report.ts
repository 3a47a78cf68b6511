// Hours, pay and its rates for one month, computed from the stored shifts.
import { MINUTE_MS } from '../../app/src/shared/durations.ts';
import { zoneOffsetAt } from '../../app/src/shared/zoned-time.ts';
import { dateOf, dayNumber, plusDays, type Clock, type Employee, type Entry } from './records.ts';
import type { Rules, Tier } from './rule-sets.ts';

type Buckets = Record<string, number>;

export function report(clock: Clock, period: string, employeeId = '') {
  const wanted = clock.employees.filter(({ id, status }) =>
    employeeId ? id === employeeId : status === 'active' || hasWork(clock, id, period),
  );
  return {
    status: clock.locked.has(period) ? 'locked' : 'open',
    ruleset: clock.settings.ruleset,
    employees: wanted.map((employee) => monthOf(clock, employee, period)),
  };
}

const hasWork = (clock: Clock, id: string, period: string) =>
  clock.entries.some(
    ({ employee_id, start }) => employee_id === id && dateOf(clock, start).startsWith(period),
  );

export function monthOf(clock: Clock, employee: Employee, period: string) {
  const own = new Map<string, Entry[]>();
  for (const entry of clock.entries.filter(({ employee_id }) => employee_id === employee.id)) {
    const date = dateOf(clock, entry.start);
    own.set(date, [...(own.get(date) ?? []), entry]);
  }
  const weeks = new Map<string, number>();
  const rowOf = (date: string) => dayRow(clock, employee, date, own.get(date) ?? [], weeks);
  // the month's first week may begin in the month before, and those hours count for its limit
  const first = `${period}-01`;
  for (let date = weekOf(first, clock.settings.rules); date < first; date = plusDays(date, 1)) rowOf(date);
  const days = datesOf(period).map(rowOf);
  const buckets: Buckets = {};
  const absence_days: Record<string, number> = {};
  for (const day of days) {
    for (const [rate, minutes] of Object.entries(day.buckets)) add(buckets, rate, minutes);
    if (day.absence) add(absence_days, day.absence.kind, day.absence.part === 'half' ? 0.5 : 1);
  }
  const paid = Object.entries(buckets).reduce((sum, [rate, minutes]) => sum + Number(rate) * minutes, 0);
  const isHourly = employee.pay_type === 'hourly';
  return {
    employee_id: employee.id,
    name: employee.name,
    status: employee.status,
    currency: employee.currency,
    totals: {
      days_worked: days.filter(({ minutes }) => minutes > 0).length,
      worked_minutes: days.reduce((sum, { minutes }) => sum + minutes, 0),
      buckets,
      absence_days,
      estimated_pay_cents: isHourly ? Math.round((paid / 60) * employee.hourly_rate_cents) : 0,
    },
    days,
  };
}

const add = (sums: Record<string, number>, key: string, more: number) => {
  if (more) sums[key] = (sums[key] ?? 0) + more;
};

function datesOf(period: string) {
  const first = `${period}-01`;
  return Array.from({ length: 31 }, (_, at) => plusDays(first, at)).filter((date) => date.startsWith(period));
}

function dayRow(
  clock: Clock,
  employee: Employee,
  date: string,
  entries: Entry[],
  weeks: Map<string, number>,
) {
  const { rules } = clock.settings;
  const absence = clock.absences.find(
    (one) =>
      one.employee_id === employee.id &&
      one.status === 'approved' &&
      one.start_date <= date &&
      date <= one.end_date,
  );
  const minutes = entries.reduce((sum, entry) => sum + minutesOf(clock, entry), 0);
  const isRest = rules.rest_days.includes(dayNumber(date));
  const isNight = entries.some((entry) => isNightShift(clock, entry));
  const buckets: Buckets = {};
  if (isRest) split(buckets, minutes, rules.rest_day_rate, rules.rest_day_tiers);
  else {
    const night = isNight ? rules.night_daily_hours : null;
    const [first, ...more] = rules.daily_tiers;
    split(buckets, minutes, 1, first && night ? [[night, first[1]], ...more] : rules.daily_tiers);
  }
  overWeek(buckets, weeks, date, rules);
  const warnings = [
    rules.max_daily_hours && minutes > rules.max_daily_hours * 60 && 'over_daily_max',
    entries.some(({ end }) => !end) && 'open_entry',
    entries.some(({ inside }) => !inside) && 'outside_site',
    entries.some(({ edited }) => edited) && 'edited',
  ].filter(Boolean);
  return {
    date,
    entries: entries.sort((one, other) => one.start - other.start).map(entryRecord),
    absence: absence ? { kind: absence.kind, part: absence.part } : null,
    minutes,
    buckets,
    rest_day: isRest,
    night: isNight,
    warnings,
  };
}

const instant = (ms: number) => new Date(ms).toISOString().replace(/\.\d+Z$/, '+00:00');

const entryRecord = ({ id, start, end, break_minutes }: Entry) => ({
  id,
  start_at: instant(start),
  end_at: end ? instant(end) : null,
  break_minutes,
});

function minutesOf({ settings }: Clock, { start, end, break_minutes }: Entry) {
  if (!end) return 0;
  const step = settings.rounding_minutes || 1;
  return Math.max(0, Math.round((end - start) / MINUTE_MS / step) * step - break_minutes);
}

/** A night shift has at least two hours between 22:00 and 6:00. */
function isNightShift({ settings }: Clock, { start, end = start }: Entry) {
  const local = start + zoneOffsetAt(start, settings.timezone);
  const from = (local / MINUTE_MS) % (24 * 60);
  const to = from + (end - start) / MINUTE_MS;
  const within = (begin: number, until: number) => Math.max(0, Math.min(to, until) - Math.max(from, begin));
  return within(0, 6 * 60) + within(22 * 60, 30 * 60) + within(46 * 60, 54 * 60) >= 120;
}

function split(buckets: Buckets, minutes: number, rate: number, tiers: Tier[]) {
  const steps: Tier[] = [[0, rate], ...tiers];
  for (const [at, [hours, tierRate]] of steps.entries()) {
    const until = (steps[at + 1]?.[0] ?? Infinity) * 60;
    add(buckets, String(tierRate), Math.round(Math.max(0, Math.min(minutes, until) - hours * 60)));
  }
}

const weekOf = (date: string, { week_start }: Rules) =>
  plusDays(date, -((dayNumber(date) - week_start + 7) % 7));

/** Hours beyond the weekly limit are paid as overtime, even if no single day was long. */
function overWeek(buckets: Buckets, weeks: Map<string, number>, date: string, rules: Rules) {
  if (!rules.weekly_hours || !buckets['1']) return;
  const week = weekOf(date, rules);
  const before = weeks.get(week) ?? 0;
  weeks.set(week, before + buckets['1']);
  const over = Math.min(buckets['1'], Math.max(0, before + buckets['1'] - rules.weekly_hours * 60));
  if (!over) return;
  add(buckets, '1', -over);
  add(buckets, String(rules.weekly_rate), over);
}
