import { route } from '../../../../shared/platform-path.ts';
import { useEffect, useId } from 'react';
import { localTimeZone } from '../../../../shared/zoned-time.ts';
import { saveOver } from '../../../controls/save-over.ts';
import {
  Dialog,
  Field,
  NumberInput,
  Options,
  TextInput,
  useOneAction,
  useWorkingCopy,
  weekdayName,
} from '../../kit/index.ts';
import { useI18n, useRead, useScreen } from '../../runtime/index.ts';
import { timeClockErrorText } from '../errors.ts';
import { FormButtons, TimeClockLoaded } from '../parts.tsx';
import type { Schedule, TimeClockEmployee } from '../records.ts';
import { timeClock } from '../routes.ts';
import { useTimeClock } from '../time-clock.ts';
import { t, type TimeClockWord } from '../words.ts';
import { CURRENCY_CHOICES, weekOrder, weekStartOf, WORKING_DAY } from '../work-rules.ts';
import { employeeBody, employeeFormValues, type EmployeeForm } from './employee-form.ts';
import { PersonalLinkSection } from './personal-link.tsx';

const FIELD_NAMES = {
  name: 'fullName',
  title: 'role',
  department: 'department',
  phone: 'phone',
  email: 'email',
  employee_number: 'employeeNumber',
  start_date: 'startDate',
  language: 'language',
  pay_type: 'payType',
  rate: 'hourlyRate',
  currency: 'currency',
  schedule: 'weeklyHours',
  site_id: 'place',
} satisfies Record<keyof EmployeeForm, TimeClockWord>;

interface SheetProps {
  /** Missing for a new employee. */
  employee?: TimeClockEmployee;
  onClose(): void;
  /** Called after a save, with the employee if a new one was created. */
  onSaved(created?: TimeClockEmployee): void;
}

export function EmployeeSheet({ employee, onClose, onSaved }: SheetProps) {
  const { toast, copyOf, signal } = useScreen();
  const { lang, LANGUAGES } = useI18n();
  const { overview, settings } = useTimeClock();
  const { busy, error, setError, run } = useOneAction(timeClockErrorText);
  const copy = useWorkingCopy(
    copyOf('employee', employee?.id, route`/api/time-clock/employees?status=all#${employee?.id}`),
    () => employeeFormValues(employee, settings.data, lang),
  );
  const { value: form, change: setForm, mergeRecord } = copy;
  useEffect(() => {
    if (employee) mergeRecord(employeeFormValues(employee, settings.data, lang));
  }, [employee, mergeRecord]);
  const sites = useRead('sites', timeClock.sites);
  const currencies = useId();

  const text = (key: Exclude<keyof EmployeeForm, 'schedule'>) => ({
    value: form[key],
    onChange: (value: string) => setForm((before) => ({ ...before, [key]: value })),
  });
  const choice = (key: 'language' | 'pay_type' | 'site_id') => ({
    value: form[key],
    onChange: ({ target }: { target: HTMLSelectElement }) => text(key).onChange(target.value),
  });

  function save() {
    const checked = employeeBody(form, settings.data, lang);
    if ('wrong' in checked) return setError(t(checked.wrong));
    return run(async () => {
      if (employee && !(await saveChanges(employee))) return;
      const isFirst = !employee && settings.data?.exists === false;
      // a colleague may have saved the settings meanwhile
      if (isFirst && !(await timeClock.settings()).exists) await saveFirstSettings();
      const created = employee ? undefined : await timeClock.addEmployee(checked.body);
      toast(t(employee ? 'saved' : 'employeeAdded'), 'ok');
      void overview.reload({ quiet: true });
      copy.end();
      onSaved(created?.id ? created : undefined);
    });
  }

  /** A value as the form shows it. */
  function sayValue(field: string, value: unknown): string {
    if (field === 'schedule') {
      const times = value as Schedule;
      const worked = weekOrder(weekStartOf(settings.data)).filter((day) => times[day]);
      return worked
        .map((day) => `${weekdayName(day, lang)} ${times[day]!.start}–${times[day]!.end}`)
        .join(', ');
    }
    const key = String(value);
    const known: Record<string, string | undefined> = {
      pay_type: { hourly: t('hourly'), monthly: t('monthly') }[key] ?? t('noPay'),
      language: key ? LANGUAGES.find(({ code }) => code === key)?.label : t('businessLanguage'),
      site_id: key ? sites.data?.find(({ id }) => id === key)?.name : t('anyPlace'),
    };
    return known[field] ?? key;
  }

  /** Saves the owner's changes and keeps those that somebody else has made meanwhile, such as a raise. */
  const saveChanges = ({ id }: TimeClockEmployee) =>
    saveOver<EmployeeForm, unknown>(copy, {
      async read() {
        const now = (await timeClock.employees('all')).find((one) => one.id === id);
        return now ? employeeFormValues(now, settings.data, lang) : copy.value;
      },
      async write(value) {
        const checked = employeeBody(value, settings.data, lang);
        if ('wrong' in checked) throw new Error(t(checked.wrong));
        return timeClock.changeEmployee(id, checked.body);
      },
      nameOf: (field) => t(FIELD_NAMES[field as keyof EmployeeForm]),
      sayValue,
      signal,
    });

  /** Creates the business's settings, with this computer's time zone, when the first employee is added. */
  async function saveFirstSettings() {
    await timeClock.saveSettings({ timezone: localTimeZone(), language: lang });
    void settings.reload({ quiet: true });
  }

  const setStatus = (status: 'active' | 'inactive') =>
    run(async () => {
      await timeClock.changeEmployee(employee!.id, { status });
      toast(t(status === 'active' ? 'restored' : 'deactivated'), 'ok');
      void overview.reload({ quiet: true });
      onSaved();
    });

  return (
    <Dialog
      side
      title={employee ? <bdi>{employee.name}</bdi> : t('newEmployee')}
      closeLabel={t('close')}
      onClose={onClose}
      copy={copy}
      busy={busy}
      error={error}
      onSubmit={() => (employee ? save() : copy.send(save))}
      actions={
        <>
          {employee && (
            <button
              type="button"
              className={employee.isActive ? 'danger web-start' : 'web-start'}
              disabled={busy}
              onClick={() => setStatus(employee.isActive ? 'inactive' : 'active')}
            >
              {t(employee.isActive ? 'deactivate' : 'restore')}
            </button>
          )}
          <FormButtons busy={busy} onCancel={() => (copy.end(), onClose())}>
            {t(employee ? 'save' : 'addEmployee')}
          </FormButtons>
        </>
      }
    >
      {employee?.isActive && <PersonalLinkSection employeeId={employee.id} />}
      <section className="tc-part">
        <h3>{t('details')}</h3>
        <Field label={t('fullName')}>
          <TextInput {...text('name')} autoComplete="off" data-autofocus={employee ? undefined : true} />
        </Field>
        <div className="web-grid">
          <Field label={t('role')}>
            <TextInput {...text('title')} />
          </Field>
          <Field label={t('department')}>
            <TextInput {...text('department')} />
          </Field>
          <Field label={t('phone')}>
            <TextInput {...text('phone')} type="tel" className="web-ltr" autoComplete="off" />
          </Field>
          <Field label={t('email')}>
            <TextInput {...text('email')} type="email" className="web-ltr" autoComplete="off" />
          </Field>
          <Field label={t('employeeNumber')}>
            <TextInput {...text('employee_number')} dir="ltr" className="web-ltr" />
          </Field>
          <Field label={t('startDate')}>
            <TextInput {...text('start_date')} type="date" />
          </Field>
        </div>
        <Field label={t('language')}>
          <select {...choice('language')}>
            <option value="">{t('businessLanguage')}</option>
            <Options of={LANGUAGES.map(({ code, label }) => [code, label])} />
          </select>
        </Field>
      </section>
      <section className="tc-part">
        <h3>{t('pay')}</h3>
        <div className="web-grid">
          <Field label={t('payType')}>
            <select {...choice('pay_type')}>
              <option value="hourly">{t('hourly')}</option>
              <option value="monthly">{t('monthly')}</option>
              <option value="none">{t('noPay')}</option>
            </select>
          </Field>
          {form.pay_type === 'hourly' && (
            <>
              <Field label={t('hourlyRate')}>
                <NumberInput {...text('rate')} />
              </Field>
              <Field label={t('currency')}>
                <TextInput
                  {...text('currency')}
                  onChange={(value) => text('currency').onChange(value.toUpperCase())}
                  dir="ltr"
                  className="web-ltr"
                  maxLength={3}
                  list={currencies}
                />
              </Field>
              <datalist id={currencies}>
                {CURRENCY_CHOICES.map((code) => (
                  <option key={code} value={code} />
                ))}
              </datalist>
            </>
          )}
        </div>
      </section>
      <WeeklyHours
        days={weekOrder(weekStartOf(settings.data))}
        schedule={form.schedule}
        onChange={(schedule) => setForm((before) => ({ ...before, schedule }))}
      />
      <TimeClockLoaded read={sites} rows={1}>
        {(places) =>
          places.length > 0 && (
            <section className="tc-part">
              <h3>{t('place')}</h3>
              <Field label={t('place')}>
                <select {...choice('site_id')}>
                  <option value="">{t('anyPlace')}</option>
                  <Options of={places.map(({ id, name }) => [id, name])} />
                </select>
              </Field>
            </section>
          )
        }
      </TimeClockLoaded>
    </Dialog>
  );
}

interface WeeklyHoursProps {
  days: number[];
  schedule: Schedule;
  onChange(schedule: Schedule): void;
}

function WeeklyHours({ days, schedule, onChange }: WeeklyHoursProps) {
  const { lang } = useI18n();
  function row(day: number) {
    const name = weekdayName(day, lang);
    const times = schedule[day];
    function toggle() {
      const { [day]: _before, ...others } = schedule;
      onChange(times ? others : { ...others, [day]: WORKING_DAY });
    }
    const field = (edge: 'start' | 'end') => (
      <TextInput
        type="time"
        aria-label={`${name} ${t(edge)}`}
        value={times?.[edge] ?? ''}
        onChange={(value) => times && onChange({ ...schedule, [day]: { ...times, [edge]: value } })}
      />
    );
    return (
      <div key={day} className="tc-day">
        <label>
          <input type="checkbox" checked={!!times} onChange={toggle} />
          {name}
        </label>
        {times ? (
          <span className="tc-times">
            {field('start')}
            {field('end')}
          </span>
        ) : (
          <span className="muted">{t('dayOff')}</span>
        )}
      </div>
    );
  }
  return (
    <section className="tc-part">
      <h3>{t('weeklyHours')}</h3>
      {days.map(row)}
    </section>
  );
}
