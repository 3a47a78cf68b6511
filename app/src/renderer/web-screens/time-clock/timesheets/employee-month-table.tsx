import { Table, ToneBadge, type Column } from '../../kit/index.ts';
import { useI18n } from '../../runtime/index.ts';
import {
  formatClock,
  formatDateKey,
  formatMinutes,
  formatCents,
  formatMonth,
  formatNumber,
  formatPercent,
  todayKey,
} from '../format.ts';
import { joined } from '../../../words/figures.ts';
import type { DayRow, EmployeeMonth, TimesheetReport } from '../records.ts';
import { useTimeClock } from '../time-clock.ts';
import { t, wordOf, type TimeClockWord } from '../words.ts';
import { rateBuckets, sumOf } from './buckets.ts';

/** Warnings that are shown to the owner. Others from the platform are left out. */
const DAY_WARNING_WORDS: Record<string, TimeClockWord> = {
  over_daily_max: 'flagOver',
  open_entry: 'flagOpen',
  outside_site: 'outside',
  edited: 'flagEdited',
};

interface MonthProps {
  /** The report of a single employee. */
  report: TimesheetReport;
  period: string;
  /** Called for days that can still be changed. */
  onOpen(employee: EmployeeMonth, day: DayRow): void;
}

export function EmployeeMonthTable({ report, period, onOpen }: MonthProps) {
  const { lang } = useI18n();
  const { tz } = useTimeClock();
  const [employee] = report.employees;
  if (!employee) return <p className="empty">{t('emptyReport')}</p>;

  const today = todayKey(tz);
  const { totals, currency } = employee;
  const rates = rateBuckets([totals.buckets]);
  const isEmpty = ({ entries, absence }: DayRow) => !entries.length && !absence;
  const days = employee.days.filter((day) => day.date <= today || !isEmpty(day));
  const minutes = (value = 0) => formatMinutes(value, lang);
  const orEmpty = (value = 0) => (value ? minutes(value) : '');
  const clock = (instant: string) => formatClock(instant, lang, tz);

  const date = (day: DayRow) => (
    <span className={isEmpty(day) ? 'muted tc-thin' : undefined}>{formatDateKey(day.date, lang)}</span>
  );
  const absence = ({ absence }: DayRow) =>
    absence ? joined(wordOf(absence.kind), absence.part === 'half' && t('halfDay')) : '';
  function notes({ rest_day, night, minutes: worked, warnings, entries }: DayRow) {
    const isOpen = entries.some(({ end_at }) => !end_at); // the column "out" already tells that a shift is open
    const words = warnings.flatMap((code) => {
      const word = DAY_WARNING_WORDS[code];
      return word && !(code === 'open_entry' && isOpen) ? [t(word)] : [];
    });
    return [rest_day && worked > 0 && t('restDay'), night && t('night'), ...words].filter(
      (word) => typeof word === 'string',
    );
  }

  const columns: Column<DayRow>[] = [
    { id: 'date', label: t('date'), cell: date },
    {
      id: 'in',
      label: t('in'),
      stack: true,
      cell: ({ entries }) => entries.map(({ id, start_at }) => <span key={id}>{clock(start_at)}</span>),
    },
    {
      id: 'out',
      label: t('out'),
      stack: true,
      cell: ({ entries }) =>
        entries.map(({ id, end_at }) => (
          <span key={id} className={end_at ? undefined : 'muted'}>
            {end_at ? clock(end_at) : t('flagOpen')}
          </span>
        )),
    },
    {
      id: 'hours',
      label: t('hours'),
      num: true,
      cell: ({ minutes: worked }) => <strong>{orEmpty(worked)}</strong>,
    },
    ...rates.map((rate) => ({
      id: rate,
      label: formatPercent(Number(rate), lang),
      num: true,
      cell: ({ buckets }: DayRow) => orEmpty(buckets[rate]),
    })),
    { id: 'absence', label: t('absence'), cell: absence },
    {
      id: 'notes',
      label: t('notes'),
      cell: (day) => (
        <span className="tc-tags">
          {notes(day).map((word) => (
            <ToneBadge key={word}>{word}</ToneBadge>
          ))}
        </span>
      ),
    },
  ];
  const absent = sumOf(Object.values(totals.absence_days));

  return (
    <>
      {totals.estimated_pay_cents > 0 && (
        <p className="muted">
          {t('estPay')} <strong>{formatCents(totals.estimated_pay_cents, currency, lang)}</strong>
        </p>
      )}
      <Table
        dense
        label={joined(employee.name, formatMonth(period, lang))}
        columns={columns}
        rows={days}
        rowKey={(day) => day.date}
        onOpen={report.isLocked ? undefined : (day) => onOpen(employee, day)}
        canOpen={(day) => day.date <= today}
        foot={{
          date: t('total'),
          hours: minutes(totals.worked_minutes),
          ...Object.fromEntries(rates.map((rate) => [rate, minutes(totals.buckets[rate])])),
          absence: absent ? formatNumber(absent, lang) : '',
        }}
        narrowRow={{
          title: date,
          sub: (day) =>
            joined(
              day.entries
                .map(({ start_at, end_at }) => `${clock(start_at)}–${end_at ? clock(end_at) : t('flagOpen')}`)
                .join(', '),
              absence(day),
              ...notes(day),
            ),
          trail: ({ minutes: worked }) => orEmpty(worked),
        }}
      />
    </>
  );
}
