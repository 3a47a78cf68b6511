// The platform's records for the time clock, such as employees and shifts, and the functions that read them.
import { asList, asNumber, asRecord, asText, texts } from '../../screens/host/index.ts';
import { listOf, objectOf, recordOf } from './request.ts';

/** Reads a yes or no of the platform: 0 and false mean no, and a missing value means yes. */
const isTrue = (value: unknown) => value !== 0 && value !== false;

export interface OpenShift {
  entry_id: string;
  employee_id: string;
  name: string;
  since: string;
  site_name: string;
  inside: boolean;
}

export interface TimeClockOverview {
  today: string;
  timezone: string;
  pending_requests: number;
  setup_done: boolean;
  employees: number;
  in_now: OpenShift[];
  not_in: { employee_id: string; name: string; expected_start_local: string; expected_start: string }[];
  /** Shifts whose employee forgot to clock out. */
  missing_out: OpenShift[];
  /** The ids of employees who came late. */
  late: string[];
  on_absence: { employee_id: string; name: string; kind: string }[];
}

const openShift = (value: unknown): OpenShift => ({
  ...texts(value, 'entry_id', 'employee_id', 'name', 'since', 'site_name'),
  inside: isTrue(asRecord(value).inside),
});

export function readOverview(answer: unknown): TimeClockOverview {
  const record = recordOf(answer);
  return {
    ...texts(record, 'today', 'timezone'),
    pending_requests: asNumber(record.pending_requests),
    setup_done: record.setup_done !== false,
    employees: asNumber(record.employees),
    in_now: asList(record.in_now).map(openShift),
    not_in: asList(record.not_in).map((row) =>
      texts(row, 'employee_id', 'name', 'expected_start_local', 'expected_start'),
    ),
    missing_out: asList(record.missing_out).map(openShift),
    late: asList(record.late).map((row) => asText(asRecord(row).employee_id)),
    on_absence: asList(record.on_absence).map((row) => texts(row, 'employee_id', 'name', 'kind')),
  };
}

/** Working hours by day; "0" is Monday. Days off are missing. */
export type Schedule = Record<string, { start: string; end: string }>;

export interface TimeClockEmployee {
  id: string;
  name: string;
  title: string;
  department: string;
  phone: string;
  email: string;
  employee_number: string;
  start_date: string;
  language: string;
  pay_type: string;
  hourly_rate_cents: number;
  currency: string;
  schedule: Schedule;
  site_id: string;
  isActive: boolean;
  month_minutes: number;
}

export function readEmployee(value: unknown): TimeClockEmployee {
  const record = asRecord(value);
  const schedule = objectOf(record.schedule ?? record.schedule_json);
  return {
    ...texts(record, 'id', 'name', 'title', 'department', 'phone', 'email', 'employee_number', 'start_date'),
    ...texts(record, 'language', 'currency', 'site_id'),
    pay_type: asText(record.pay_type) || 'hourly',
    hourly_rate_cents: asNumber(record.hourly_rate_cents),
    schedule: Object.fromEntries(
      Object.entries(schedule).flatMap(([day, times]) =>
        times ? [[day, texts(times, 'start', 'end')]] : [],
      ),
    ),
    isActive: (asText(record.status) || 'active') === 'active',
    month_minutes: asNumber(record.month_minutes),
  };
}

export const readEmployees = (answer: unknown) => listOf(answer, 'employees').map(readEmployee);

export interface Site {
  id: string;
  name: string;
  address: string;
  radius_m: number;
  lat: number | null;
  lng: number | null;
}

/** Reads the places of work, without removed ones. */
export const readSites = (answer: unknown): Site[] =>
  listOf(answer, 'sites')
    .map(asRecord)
    .filter(({ active }) => isTrue(active))
    .map((site) => ({
      ...texts(site, 'id', 'name', 'address'),
      radius_m: asNumber(site.radius_m),
      lat: numberOrNull(site.lat),
      lng: numberOrNull(site.lng),
    }));

const numberOrNull = (value: unknown) => (asText(value) === '' ? null : asNumber(value));

/** Working hours beyond the first `hours` of a day are paid at `rate`: 1.25 is 125 %. */
export type Tier = [hours: number, rate: number];

export interface RuleSetRules {
  week_start: number;
  rest_days: number[];
  daily_tiers: Tier[];
  night_daily_hours: number | null;
  weekly_hours: number | null;
  weekly_rate: number;
  rest_day_rate: number;
  rest_day_tiers: Tier[];
  max_daily_hours: number | null;
  max_weekly_overtime_hours: number | null;
  seventh_day: boolean;
}

const readTiers = (value: unknown): Tier[] =>
  asList(value).map((tier) => [asNumber(asList(tier)[0]), asNumber(asList(tier)[1])]);

export function readRules(value: unknown): RuleSetRules {
  const rules = objectOf(value);
  return {
    week_start: asNumber(rules.week_start),
    rest_days: asList(rules.rest_days)
      .map(Number)
      .sort((one, other) => one - other),
    daily_tiers: readTiers(rules.daily_tiers),
    night_daily_hours: numberOrNull(rules.night_daily_hours),
    weekly_hours: numberOrNull(rules.weekly_hours),
    weekly_rate: numberOrNull(rules.weekly_rate) ?? 1.5,
    rest_day_rate: numberOrNull(rules.rest_day_rate) ?? 1,
    rest_day_tiers: readTiers(rules.rest_day_tiers),
    max_daily_hours: numberOrNull(rules.max_daily_hours),
    max_weekly_overtime_hours: numberOrNull(rules.max_weekly_overtime_hours),
    seventh_day: rules.seventh_day === true,
  };
}

export interface RuleSetInfo {
  id: string;
  label_en: string;
  /** The default rules of this rule set. */
  params?: RuleSetRules;
}

export const readRuleSets = (answer: unknown): RuleSetInfo[] =>
  listOf(answer, 'rulesets').map((row) => {
    const { params } = asRecord(row);
    return { ...texts(row, 'id', 'label_en'), params: params ? readRules(params) : undefined };
  });

export interface TimeClockSettings {
  /** False until the business has saved its settings. */
  exists: boolean;
  business_name: string;
  timezone: string;
  language: string;
  ruleset: string;
  rules: RuleSetRules;
  /** The first day of the week, with 0 for Monday. If the business hasn't set one, it depends on the rule set. */
  week_start?: number;
  hasOverrides: boolean;
  rounding_minutes: number;
  late_grace_minutes: number;
  location_policy: string;
  reminders: { enabled: boolean; after_minutes: number; max_shift_hours: number; notify_owner: boolean };
}

export function readSettings(answer: unknown): TimeClockSettings {
  const record = recordOf(answer);
  const rules = objectOf(record.rules ?? record.rules_json);
  const reminders = objectOf(record.reminders ?? record.reminders_json);
  const forgotten = asRecord(reminders.forgot_out);
  const weekStart = [rules.week_start, record.week_start].find((day) => /^-?\d+$/.test(asText(day)));
  return {
    ...texts(record, 'business_name', 'timezone', 'language', 'ruleset', 'location_policy'),
    exists: record.exists !== false,
    rules: readRules(rules),
    week_start: weekStart === undefined ? undefined : Number(weekStart),
    hasOverrides: Object.keys(asRecord(record.rule_overrides)).length > 0,
    rounding_minutes: asNumber(record.rounding_minutes),
    late_grace_minutes: numberOrNull(record.late_grace_minutes) ?? 10,
    reminders: {
      enabled: forgotten.enabled !== false,
      after_minutes: numberOrNull(forgotten.after_minutes) ?? 30,
      max_shift_hours: numberOrNull(forgotten.max_shift_hours) ?? 12,
      notify_owner: reminders.notify_owner !== false,
    },
  };
}

export interface TimeEntry {
  id: string;
  start_at: string;
  /** Empty while the employee is clocked in. */
  end_at: string;
  break_minutes: number;
}

/** Worked minutes for each rate of pay, such as "1.25". */
export type Buckets = Record<string, number>;

export interface DayRow {
  date: string;
  entries: TimeEntry[];
  absence?: { kind: string; part: string };
  minutes: number;
  buckets: Buckets;
  rest_day: boolean;
  night: boolean;
  warnings: string[];
}

export interface EmployeeMonth {
  employee_id: string;
  name: string;
  isActive: boolean;
  currency: string;
  totals: {
    days_worked: number;
    worked_minutes: number;
    buckets: Buckets;
    absence_days: Record<string, number>;
    estimated_pay_cents: number;
  };
  days: DayRow[];
}

export interface TimesheetReport {
  isLocked: boolean;
  ruleset: string;
  employees: EmployeeMonth[];
}

const numbers = (value: unknown) =>
  Object.fromEntries(Object.entries(objectOf(value)).map(([key, number]) => [key, asNumber(number)]));

function readDay(value: unknown): DayRow {
  const day = asRecord(value);
  return {
    date: asText(day.date),
    entries: asList(day.entries).map((entry) => ({
      ...texts(entry, 'id', 'start_at', 'end_at'),
      break_minutes: asNumber(asRecord(entry).break_minutes),
    })),
    absence: day.absence ? texts(day.absence, 'kind', 'part') : undefined,
    minutes: asNumber(day.minutes),
    buckets: numbers(day.buckets),
    rest_day: day.rest_day === true,
    night: day.night === true,
    warnings: asList(day.warnings).map(asText),
  };
}

export function readReport(answer: unknown): TimesheetReport {
  const record = recordOf(answer);
  return {
    isLocked: record.status === 'locked',
    ruleset: asText(record.ruleset),
    employees: asList(record.employees).map((row) => {
      const employee = asRecord(row);
      const totals = asRecord(employee.totals);
      return {
        ...texts(employee, 'employee_id', 'name', 'currency'),
        isActive: (asText(employee.status) || 'active') === 'active',
        totals: {
          days_worked: asNumber(totals.days_worked),
          worked_minutes: asNumber(totals.worked_minutes),
          buckets: numbers(totals.buckets),
          absence_days: numbers(totals.absence_days),
          estimated_pay_cents: asNumber(totals.estimated_pay_cents),
        },
        // read only when needed: a whole team has thousands of days, and only one employee's are ever shown
        get days() {
          return asList(employee.days).map(readDay);
        },
      };
    }),
  };
}

export interface TimeClockRequestRow {
  /** The kind of request, as it is named in the path for approving or declining it. */
  type: 'absences' | 'corrections';
  id: string;
  employee_name: string;
  status: string;
  created_at: string;
  /** What the employee wrote. */
  note: string;
  kind: string;
  part: string;
  start_date: string;
  end_date: string;
  start_time: string;
  end_time: string;
}

/** Reads the requests of employees: pending ones first, then the newest. */
export function readRequests(answer: unknown): TimeClockRequestRow[] {
  const rows = (['absences', 'corrections'] as const).flatMap((type) =>
    listOf(asRecord(answer)[type], type).map((row): TimeClockRequestRow => {
      const { name, reason, work_date } = texts(row, 'name', 'reason', 'work_date');
      const own = texts(row, 'id', 'employee_name', 'status', 'created_at', 'note', 'kind', 'part');
      const times = texts(row, 'start_date', 'end_date', 'start_time', 'end_time');
      return {
        ...own,
        ...times,
        type,
        employee_name: own.employee_name || name,
        note: own.note || reason,
        start_date: times.start_date || work_date,
      };
    }),
  );
  const isWaiting = ({ status }: TimeClockRequestRow) => Number(status === 'pending');
  const isNewer = (one: TimeClockRequestRow, other: TimeClockRequestRow) =>
    Number(one.created_at > other.created_at);
  return rows.sort(
    (one, other) => isWaiting(other) - isWaiting(one) || isNewer(other, one) - isNewer(one, other),
  );
}

export interface WhatsAppReminderStatus {
  connected: boolean;
  sender_display: string;
  template_status: string;
}

export const readWhatsApp = (answer: unknown): WhatsAppReminderStatus => ({
  ...texts(recordOf(answer), 'sender_display', 'template_status'),
  connected: asRecord(answer).connected === true,
});
