import { memo } from 'react';
import { Table, UserText, type Column } from '../../kit/index.ts';
import { useI18n } from '../../runtime/index.ts';
import { formatMinutes, formatCents, formatNumber, formatPercent } from '../format.ts';
import { joined } from '../../../words/figures.ts';
import type { EmployeeMonth, TimesheetReport } from '../records.ts';
import { t, wordOf } from '../words.ts';
import { rateBuckets, sumOf } from './buckets.ts';

interface SummaryProps {
  report: TimesheetReport;
  onPick(employeeId: string): void;
}

/** One row for each employee. It is redrawn only for a new report. */
export const MonthSummaryTable = memo(Summary, (one, other) => one.report === other.report);

function Summary({ report: { employees }, onPick }: SummaryProps) {
  const { lang } = useI18n();
  if (!employees.length) return <p className="empty">{t('emptyReport')}</p>;

  const rates = rateBuckets(employees.map(({ totals }) => totals.buckets));
  const paid = employees.filter(({ totals }) => totals.estimated_pay_cents > 0);
  const currencies = new Set(paid.map(({ currency }) => currency));
  const absent = ({ totals }: EmployeeMonth) => sumOf(Object.values(totals.absence_days));
  const orEmpty = (value: number, text: (value: number) => string) => (value ? text(value) : '');
  const number = (value: number) => formatNumber(value, lang);
  const minutes = (value = 0) => formatMinutes(value, lang);
  const pay = ({ totals, currency }: EmployeeMonth) =>
    orEmpty(totals.estimated_pay_cents, (cents) => formatCents(cents, currency, lang));
  const kinds = ({ totals }: EmployeeMonth) =>
    Object.entries(totals.absence_days)
      .filter(([, days]) => days)
      .map(([kind, days]) => `${wordOf(kind)} ${number(days)}`)
      .join(', ');
  const name = (row: EmployeeMonth) => (
    <>
      <UserText text={row.name} namesRow />
      {!row.isActive && <span className="muted"> · {t('inactive')}</span>}
    </>
  );

  const columns: Column<EmployeeMonth>[] = [
    { id: 'name', label: t('name'), cell: name },
    { id: 'days', label: t('days'), num: true, cell: ({ totals }) => number(totals.days_worked) },
    {
      id: 'total',
      label: t('total'),
      num: true,
      cell: ({ totals }) => <strong>{minutes(totals.worked_minutes)}</strong>,
    },
    ...rates.map((rate) => ({
      id: rate,
      label: formatPercent(Number(rate), lang),
      num: true,
      cell: ({ totals }: EmployeeMonth) => orEmpty(totals.buckets[rate] ?? 0, minutes),
    })),
    {
      id: 'absence',
      label: t('absence'),
      num: true,
      cell: (row) => <span data-tip={kinds(row) || undefined}>{orEmpty(absent(row), number)}</span>,
    },
  ];
  if (paid.length)
    columns.push({
      id: 'pay',
      label: t('estPay'),
      num: true,
      cell: pay,
    });

  const sum = (of: (row: EmployeeMonth) => number | undefined) => sumOf(employees.map(of));
  const [currency = ''] = currencies;
  const foot = employees.length > 1 && {
    name: t('total'),
    days: number(sum(({ totals }) => totals.days_worked)),
    total: minutes(sum(({ totals }) => totals.worked_minutes)),
    ...Object.fromEntries(rates.map((rate) => [rate, minutes(sum(({ totals }) => totals.buckets[rate]))])),
    absence: orEmpty(sum(absent), number),
    pay:
      currencies.size === 1 &&
      formatCents(
        sum(({ totals }) => totals.estimated_pay_cents),
        currency,
        lang,
      ),
  };

  return (
    <Table
      label={t('timesheets')}
      columns={columns}
      rows={employees}
      rowKey={({ employee_id }) => employee_id}
      onOpen={({ employee_id }) => onPick(employee_id)}
      foot={foot || undefined}
      narrowRow={{
        title: name,
        sub: (row) =>
          joined(
            `${t('days')}: ${number(row.totals.days_worked)}`,
            absent(row) > 0 && `${t('absence')}: ${number(absent(row))}`,
            pay(row),
          ),
        trail: ({ totals }) => minutes(totals.worked_minutes),
      }}
    />
  );
}
