// The records of one owner's time clock. Times are in milliseconds.
import { DAY_MS } from '../../app/src/shared/durations.ts';
import { dayKey, partsInZone } from '../../app/src/shared/zoned-time.ts';
import type { Rules } from './rule-sets.ts';

export interface Employee {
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
  /** The working hours of each weekday, by its number. "0" is Monday. */
  schedule: Record<string, { start: string; end: string }>;
  site_id: string;
  status: string;
}

export interface Entry {
  id: string;
  employee_id: string;
  start: number;
  /** Undefined while the employee is clocked in. */
  end?: number;
  break_minutes: number;
  site_id: string;
  inside: boolean;
  edited?: boolean;
}

interface Absence {
  id: string;
  employee_id: string;
  kind: string;
  part: string;
  start_date: string;
  end_date: string;
  note: string;
  status: string;
  created_at: string;
}

interface Correction {
  id: string;
  employee_id: string;
  work_date: string;
  start_time: string;
  end_time: string;
  reason: string;
  status: string;
  created_at: string;
}

interface Site {
  id: string;
  name: string;
  address: string;
  radius_m: number;
  lat: number | null;
  lng: number | null;
  active: boolean;
}

interface Settings {
  exists: boolean;
  business_name: string;
  timezone: string;
  language: string;
  ruleset: string;
  rules: Rules;
  rounding_minutes: number;
  late_grace_minutes: number;
  location_policy: string;
  reminders: {
    forgot_out: { enabled: boolean; after_minutes: number; max_shift_hours: number };
    notify_owner: boolean;
  };
}

export interface Clock {
  settings: Settings;
  employees: Employee[];
  entries: Entry[];
  absences: Absence[];
  corrections: Correction[];
  sites: Site[];
  /** Approved months, such as "2026-11". */
  locked: Set<string>;
  /** The valid personal link of each employee. */
  links: Map<string, string>;
  template: string;
}

/** The date of a moment in the business's time zone. */
export const dateOf = ({ settings }: Clock, ms: number) => dayKey(partsInZone(ms, settings.timezone));

export const plusDays = (date: string, days: number) =>
  new Date(Date.parse(date) + days * DAY_MS).toISOString().slice(0, 10);

/** The number of a date's weekday; 0 is Monday. */
export const dayNumber = (date: string) => (new Date(date).getUTCDay() + 6) % 7;
