import { useState } from 'react';
import { Dialog, Field, Options, TextInput, useOneAction, useWorkingCopy } from '../../kit/index.ts';
import { useRead, useScreen } from '../../runtime/index.ts';
import { timeClockErrorText } from '../errors.ts';
import { byName, todayKey } from '../format.ts';
import { FormButtons, TimeClockLoaded } from '../parts.tsx';
import { timeClock } from '../routes.ts';
import { useTimeClock } from '../time-clock.ts';
import { t, wordOf } from '../words.ts';
import { ABSENCE_KINDS } from '../work-rules.ts';

export function AddLeaveDialog({ onClose, onAdded }: { onClose(): void; onAdded(): void }) {
  const { toast, copyOf } = useScreen();
  const { tz } = useTimeClock();
  const { busy, error, setError, run } = useOneAction(timeClockErrorText);
  const employees = useRead('active', async () => (await timeClock.employees('active')).sort(byName));
  const copy = useWorkingCopy(copyOf('leave'), () => ({
    employee_id: '',
    kind: 'vacation',
    start_date: todayKey(tz),
    end_date: todayKey(tz),
    part: 'full',
    note: '',
  }));
  const { value: form, set } = copy;
  const listed = employees.data ?? [];
  // the proposed employee stays, since a newer list may begin with somebody else
  const [proposed, setProposed] = useState('');
  if (!proposed && listed[0]) setProposed(listed[0].id);
  const employee_id = listed.find(({ id }) => id === (form.employee_id || proposed))?.id ?? '';
  const isOneDay = !!form.start_date && form.start_date === form.end_date;

  function submit() {
    const { start_date, kind } = form;
    if (!employee_id || !start_date) return setError(t('errInvalid'));
    const end_date = form.end_date > start_date ? form.end_date : start_date;
    const part = end_date === start_date ? form.part : 'full';
    return run(async () => {
      await timeClock.addAbsence({
        employee_id,
        kind,
        start_date,
        end_date,
        part,
        note: form.note.trim(),
      });
      copy.end();
      toast(t('leaveAdded'), 'ok');
      onAdded();
    });
  }

  return (
    <Dialog
      title={t('addLeave')}
      closeLabel={t('close')}
      onClose={onClose}
      copy={copy}
      busy={busy}
      error={error}
      onSubmit={() => copy.send(submit)}
      actions={
        <FormButtons busy={busy} disabled={busy || !listed.length} onCancel={() => (copy.end(), onClose())}>
          {t('addLeave')}
        </FormButtons>
      }
    >
      {employees.error !== undefined && <TimeClockLoaded read={employees}>{() => null}</TimeClockLoaded>}
      <Field label={t('employee')}>
        <select
          data-autofocus
          value={employee_id}
          onChange={({ target }) => set({ employee_id: target.value })}
        >
          {!employee_id && <option value="" />}
          <Options of={listed.map(({ id, name }) => [id, name])} />
        </select>
      </Field>
      <Field label={t('type')}>
        <select value={form.kind} onChange={({ target }) => set({ kind: target.value })}>
          <Options of={ABSENCE_KINDS.map((kind) => [kind, wordOf(kind)])} />
        </select>
      </Field>
      <div className="web-grid">
        <Field label={t('from')}>
          <TextInput
            type="date"
            value={form.start_date}
            onChange={(start_date) =>
              set({ start_date, end_date: start_date > form.end_date ? start_date : form.end_date })
            }
          />
        </Field>
        <Field label={t('to')}>
          <TextInput
            type="date"
            min={form.start_date}
            value={form.end_date}
            onChange={(end_date) => set({ end_date })}
          />
        </Field>
        {isOneDay && (
          <Field label={t('length')}>
            <select value={form.part} onChange={({ target }) => set({ part: target.value })}>
              <option value="full">{t('fullDay')}</option>
              <option value="half">{t('halfDay')}</option>
            </select>
          </Field>
        )}
      </div>
      <Field label={t('note')}>
        <TextInput value={form.note} maxLength={500} onChange={(note) => set({ note })} />
      </Field>
    </Dialog>
  );
}
