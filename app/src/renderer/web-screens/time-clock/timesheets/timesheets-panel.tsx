import { useSearchParams } from 'react-router';
import {
  HeaderActions,
  Icon,
  Options,
  ToneBadge,
  useAsShown,
  useDialogSubject,
  useOneAction,
} from '../../kit/index.ts';
import { useI18n, useRead, useScreen } from '../../runtime/index.ts';
import { timeClockErrorText } from '../errors.ts';
import { addMonths, byName, formatMonth, isMonthKey, todayKey } from '../format.ts';
import { TimeClockLoaded } from '../parts.tsx';
import type { DayRow, EmployeeMonth } from '../records.ts';
import { timeClock } from '../routes.ts';
import { useTimeClock } from '../time-clock.ts';
import { t } from '../words.ts';
import { ruleSetLabel } from '../work-rules.ts';
import { DayEditor } from './day-editor.tsx';
import { EmployeeMonthTable } from './employee-month-table.tsx';
import { MonthSummaryTable } from './month-summary-table.tsx';
import { reportFile } from './report-file.ts';

/** The month and the employee are kept in the query of the screen's path. */
export function TimesheetsPanel() {
  const { lang } = useI18n();
  const { toast, saveFile } = useScreen();
  const { tz, overview } = useTimeClock();
  const { busy, run } = useOneAction();
  const isAsShown = useAsShown();
  const [query, setQuery] = useSearchParams();
  const [open, setOpen] = useDialogSubject<{ employee: EmployeeMonth; day: DayRow }>();

  const thisMonth = todayKey(tz).slice(0, 7);
  const asked = query.get('period') ?? '';
  const period = isMonthKey(asked) && asked < thisMonth ? asked : thisMonth;
  const employeeId = query.get('employee') ?? '';
  const report = useRead(`${period} ${employeeId}`, () => timeClock.report(period, employeeId));
  const employees = useRead('all', async () => (await timeClock.employees('all')).sort(byName));
  // if the list of employees is missing, use those in the report
  const choices = employees.data?.length
    ? employees.data
    : (report.data?.employees ?? []).map(({ employee_id: id, name, isActive }) => ({ id, name, isActive }));

  function show(month: string, employee: string) {
    const wanted = { ...(month < thisMonth && { period: month }), ...(employee && { employee }) };
    setQuery(wanted, { replace: true });
  }

  const act = (work: () => Promise<string | undefined>) =>
    run(async () => {
      try {
        const done = await work();
        if (done) toast(done, 'ok');
      } catch (failure) {
        toast(timeClockErrorText(failure), 'error');
      }
    });
  const exportCsv = () =>
    act(async () => {
      const file = await reportFile(await timeClock.reportCsv(period, employeeId));
      const { saved } = await saveFile(`time-clock-${period}.csv`, file);
      return saved ? t('csvDone') : undefined;
    });
  const setLocked = (isLocked: boolean) =>
    act(async () => {
      if (isLocked && employeeId) {
        show(period, ''); // a month is locked for everybody, so show everybody
        toast(t('lockSeesAll'));
        return undefined;
      }
      const read = () => timeClock.report(period, '');
      // the owner locks exactly what is shown, so check for late corrections
      if (isLocked && !(await isAsShown({ seen: report.data, read, show: (now) => now && report.put(now) })))
        return undefined;
      await (isLocked ? timeClock.lockMonth(period) : timeClock.unlockMonth(period));
      await report.reload({ quiet: true });
      return t(isLocked ? 'monthLocked' : 'monthUnlocked');
    });

  const isLocked = !!report.data?.isLocked;
  const months = (steps: number) => (
    <button
      type="button"
      className="ghost"
      aria-label={t(steps < 0 ? 'prevMonth' : 'nextMonth')}
      data-tip={t(steps < 0 ? 'prevMonth' : 'nextMonth')}
      disabled={steps > 0 && period >= thisMonth}
      onClick={() => show(addMonths(period, steps), employeeId)}
    >
      <span className={steps < 0 ? 'tc-step tc-back' : 'tc-step'}>
        <Icon name="chevron" turns />
      </span>
    </button>
  );

  return (
    <>
      <HeaderActions>
        <button type="button" disabled={busy || !report.data} onClick={exportCsv}>
          {t('exportCsv')}
        </button>
        {isLocked ? (
          <button type="button" disabled={busy} onClick={() => setLocked(false)}>
            {t('unlock')}
          </button>
        ) : (
          period < thisMonth && (
            <button
              type="button"
              className="primary"
              disabled={busy || !report.data}
              onClick={() => setLocked(true)}
            >
              {t('lockMonth')}
            </button>
          )
        )}
      </HeaderActions>
      <div className="web-toolbar">
        <div className="tc-month" role="group" data-each-click="" aria-label={t('month')}>
          {months(-1)}
          <strong aria-live="polite">{formatMonth(period, lang)}</strong>
          {months(1)}
        </div>
        <select
          aria-label={t('employee')}
          value={employeeId}
          onChange={({ target }) => show(period, target.value)}
        >
          <option value="">{t('allEmployees')}</option>
          <Options
            of={choices.map(({ id, name, isActive }) => [id, isActive ? name : `${name} (${t('inactive')})`])}
          />
        </select>
        {report.data && (
          <span className="muted web-end">
            {t('rulesInUse', { name: ruleSetLabel(report.data.ruleset) })}{' '}
            {isLocked && <ToneBadge>{t('locked')}</ToneBadge>}
          </span>
        )}
      </div>
      <TimeClockLoaded read={report} rows={6}>
        {(data) =>
          employeeId ? (
            <EmployeeMonthTable
              report={data}
              period={period}
              onOpen={(employee, day) => setOpen({ employee, day })}
            />
          ) : (
            <MonthSummaryTable report={data} onPick={(id) => show(period, id)} />
          )
        }
      </TimeClockLoaded>
      {open && (
        <DayEditor
          {...open}
          onClose={() => setOpen(undefined)}
          onChanged={() => {
            void report.reload({ quiet: true });
            void overview.reload({ quiet: true });
          }}
        />
      )}
    </>
  );
}
