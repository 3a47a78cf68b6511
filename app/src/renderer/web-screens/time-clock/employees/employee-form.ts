import { readAmount } from '../../../words/figures.ts';
import { centsToAmount } from '../format.ts';
import type { TimeClockEmployee, TimeClockSettings } from '../records.ts';
import type { TimeClockWord } from '../words.ts';
import { defaultCurrency, defaultSchedule } from '../work-rules.ts';

type Uneditable = 'id' | 'hourly_rate_cents' | 'isActive' | 'month_minutes';

export interface EmployeeForm extends Omit<TimeClockEmployee, Uneditable> {
  /** The rate of pay as typed. */
  rate: string;
}

export function employeeFormValues(
  employee: TimeClockEmployee | undefined,
  settings: TimeClockSettings | undefined,
  language: string,
): EmployeeForm {
  return {
    name: employee?.name ?? '',
    title: employee?.title ?? '',
    department: employee?.department ?? '',
    phone: employee?.phone ?? '',
    email: employee?.email ?? '',
    employee_number: employee?.employee_number ?? '',
    start_date: employee?.start_date ?? '',
    language: employee?.language ?? '',
    pay_type: employee?.pay_type ?? 'hourly',
    rate: centsToAmount(employee?.hourly_rate_cents ?? 0),
    currency: employee?.currency || defaultCurrency(settings, language),
    schedule: employee?.schedule ?? defaultSchedule(settings),
    site_id: employee?.site_id ?? '',
  };
}

/** The request's body, or the key of the message that says what is wrong. */
export function employeeBody(
  form: EmployeeForm,
  settings: TimeClockSettings | undefined,
  language: string,
): { body: object } | { wrong: TimeClockWord } {
  const name = form.name.trim();
  if (!name) return { wrong: 'nameRequired' };
  const days = Object.entries(form.schedule);
  if (days.some(([, { start, end }]) => !start || !end || start === end)) return { wrong: 'invalidTimes' };
  const isHourly = form.pay_type === 'hourly';
  const rate = form.rate.trim() && isHourly ? readAmount(form.rate) : 0;
  if (rate === undefined) return { wrong: 'errInvalid' };
  const body = {
    name,
    title: form.title.trim(),
    department: form.department.trim(),
    phone: form.phone.trim(),
    email: form.email.trim(),
    employee_number: form.employee_number.trim(),
    start_date: form.start_date,
    language: form.language,
    pay_type: form.pay_type,
    hourly_rate_cents: Math.round(rate * 100),
    currency: form.currency.trim().toUpperCase() || defaultCurrency(settings, language),
    schedule: Object.fromEntries(days.map(([day, { start, end }]) => [day, { start, end }])),
    site_id: form.site_id,
  };
  return { body };
}
