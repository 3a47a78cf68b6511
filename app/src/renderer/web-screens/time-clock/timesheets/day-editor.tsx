import { route } from '../../../../shared/platform-path.ts';
import { useRef } from 'react';
import {
  Dialog,
  Field,
  NumberInput,
  TextInput,
  useAsShown,
  useOneAction,
  useWorkingCopy,
} from '../../kit/index.ts';
import { useI18n, useScreen } from '../../runtime/index.ts';
import { timeClockErrorText } from '../errors.ts';
import { formatDateKey, formatNumber } from '../format.ts';
import { FormButtons } from '../parts.tsx';
import type { DayRow, EmployeeMonth } from '../records.ts';
import { timeClock } from '../routes.ts';
import { useTimeClock } from '../time-clock.ts';
import { t } from '../words.ts';
import {
  blankRow,
  changesOf,
  rowsAfter,
  rowsOf,
  sendChange,
  type EntryChange,
  type ShiftRow,
} from './shift-rows.ts';

interface EditorProps {
  employee: EmployeeMonth;
  day: DayRow;
  onClose(): void;
  /** Called after every save, even if only a part of it succeeded. */
  onChanged(): void;
}

/** Edits the shifts of one day. All of them are checked before anything is sent. */
export function DayEditor({ employee: { employee_id }, day, onClose, onChanged }: EditorProps) {
  const { lang } = useI18n();
  const { toast, copyOf } = useScreen();
  const { tz } = useTimeClock();
  const { busy, error, setError, run } = useOneAction(timeClockErrorText);
  const copy = useWorkingCopy(
    copyOf('day', `${employee_id} ${day.date}`, route`/api/time-clock/employees?status=all#${employee_id}`),
    () => ({
      rows: rowsOf(day, tz),
      reason: '',
    }),
  );
  const { rows, reason } = copy.value;
  const setRows = (next: (before: ShiftRow[]) => ShiftRow[]) =>
    copy.change((now) => ({ ...now, rows: next(now.rows) }));
  const isAsShown = useAsShown();
  const reasonField = useRef<HTMLInputElement>(null);

  const change = (row: ShiftRow, by: Partial<ShiftRow>) =>
    setRows((before) => before.map((one) => (one.key === row.key ? { ...one, ...by } : one)));
  const remove = (row: ShiftRow) =>
    row.source
      ? change(row, { removed: true })
      : setRows((before) => before.filter(({ key }) => key !== row.key));

  function save() {
    const why = reason.trim();
    if (!why) {
      reasonField.current?.focus();
      return setError(t('reasonRequired'));
    }
    const changes = changesOf(rows, day.date, tz);
    if (!changes) return setError(t('invalidTimes'));
    if (!changes.length) return end();
    return run(async () => {
      if (!(await isDayShown())) return;
      const sent: EntryChange[] = [];
      try {
        for (const one of changes) {
          await sendChange(one, employee_id, why);
          sent.push(one);
        }
      } catch (failure) {
        if (!sent.length) throw failure;
        await keepTheRest(sent);
        return setError(t('partlySaved', { why: timeClockErrorText(failure) }));
      }
      toast(t('dayUpdated'), 'ok');
      onChanged();
      end();
    });
  }
  function end() {
    copy.end();
    onClose();
  }

  async function readDay() {
    const report = await timeClock.report(day.date.slice(0, 7), employee_id);
    return report.employees[0]?.days.find(({ date }) => date === day.date);
  }
  /** Whether the owner sees the current hours, which decide what is paid: somebody else may have changed them. */
  async function isDayShown() {
    let fresh: DayRow | undefined;
    return isAsShown({
      seen: rows.flatMap(({ source }) => source ?? []),
      read: async () => (fresh = await readDay())?.entries ?? [],
      show() {
        // forgets which shifts the owner has removed: `rowsAfter` then shows them again
        const left = rows.filter(({ removed }) => !removed);
        setRows(() => rowsAfter(left, [], tz, fresh ?? { ...day, entries: [] }));
      },
    });
  }
  async function keepTheRest(sent: EntryChange[]) {
    const fresh = await readDay().catch(() => undefined);
    setRows((now) => rowsAfter(now, sent, tz, fresh));
    onChanged();
  }

  const date = formatDateKey(day.date, lang, { weekday: 'long', day: 'numeric', month: 'long' });
  return (
    <Dialog
      title={t('editDay', { date })}
      closeLabel={t('close')}
      onClose={onClose}
      copy={copy}
      busy={busy}
      error={error}
      onSubmit={() => copy.send(save)}
      actions={
        <FormButtons busy={busy} onCancel={end}>
          {t('save')}
        </FormButtons>
      }
    >
      {rows
        .filter(({ removed }) => !removed)
        .map((row, at) => (
          <fieldset key={row.key} className="tc-shift">
            <legend>{t('shiftN', { n: formatNumber(at + 1, lang) })}</legend>
            <Field label={t('in')}>
              <TextInput type="time" value={row.start} onChange={(start) => change(row, { start })} />
            </Field>
            <Field label={t('out')}>
              <TextInput type="time" value={row.end} onChange={(end) => change(row, { end })} />
            </Field>
            <Field label={t('breakMinutes')}>
              <NumberInput whole value={row.brk} onChange={(brk) => change(row, { brk })} />
            </Field>
            <button type="button" className="ghost" onClick={() => remove(row)}>
              {t('removeShift')}
            </button>
          </fieldset>
        ))}
      <button
        type="button"
        className="tc-add"
        onClick={() => setRows((before) => [...before, blankRow(`new-${Date.now()}`)])}
      >
        {t('addShift')}
      </button>
      <Field className="tc-required" label={t('reason')}>
        <TextInput
          ref={reasonField}
          required
          maxLength={300}
          value={reason}
          onChange={(text) => copy.set({ reason: text })}
        />
      </Field>
    </Dialog>
  );
}
