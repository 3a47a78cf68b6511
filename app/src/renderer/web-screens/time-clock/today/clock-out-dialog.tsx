import { route } from '../../../../shared/platform-path.ts';
import { instantOf } from '../../../shared/platform-time.ts';
import { Dialog, Field, TextInput, useAsShown, useOneAction, useWorkingCopy } from '../../kit/index.ts';
import { useScreen } from '../../runtime/index.ts';
import { timeClockErrorText } from '../errors.ts';
import { nowLocalInput, zonedParts, zonedToInstant } from '../format.ts';
import { FormButtons } from '../parts.tsx';
import type { OpenShift } from '../records.ts';
import { timeClock } from '../routes.ts';
import { useTimeClock } from '../time-clock.ts';
import { t } from '../words.ts';

/** Asks when a shift ended, if the employee forgot to clock out. */
export function ClockOutDialog({ shift, onClose }: { shift: OpenShift; onClose(): void }) {
  const { toast, copyOf } = useScreen();
  const { tz, overview } = useTimeClock();
  const { busy, error, setError, run } = useOneAction(timeClockErrorText);
  const copy = useWorkingCopy(
    copyOf(
      'open shift',
      `${shift.employee_id} ${shift.since}`,
      route`/api/time-clock/employees?status=all#${shift.employee_id}`,
    ),
    () => ({
      end: nowLocalInput(tz),
    }),
  );
  const { end: value } = copy.value;
  const isAsShown = useAsShown();
  const began = zonedParts(shift.since, tz);

  function submit() {
    const [date = '', time = ''] = value.split('T');
    const at = zonedToInstant(date, time, tz);
    const since = instantOf(shift.since);
    if (!at || (since && Date.parse(at) <= since.getTime())) return setError(t('invalidTimes'));
    return run(async () => {
      const isOpen = await isAsShown({
        seen: shift.since,
        async read() {
          const { in_now, missing_out } = await timeClock.overview();
          return [...in_now, ...missing_out].find(({ entry_id }) => entry_id === shift.entry_id)?.since;
        },
        show: () => overview.reload({ quiet: true }),
      });
      if (!isOpen) {
        copy.end();
        return onClose();
      }
      await timeClock.clockOut(shift.employee_id, at);
      copy.end();
      toast(t('clockedOut'), 'ok');
      onClose();
      void overview.reload({ quiet: true });
    });
  }

  return (
    <Dialog
      title={t('clockOutOf', { name: shift.name })}
      closeLabel={t('close')}
      onClose={onClose}
      copy={copy}
      busy={busy}
      error={error}
      onSubmit={() => copy.send(submit)}
      actions={
        <FormButtons busy={busy} disabled={busy || !value} onCancel={() => (copy.end(), onClose())}>
          {t('clockOut')}
        </FormButtons>
      }
    >
      <Field label={t('clockOutTime')}>
        <TextInput
          type="datetime-local"
          required
          data-autofocus
          min={began && `${began.date}T${began.time}`}
          value={value}
          onChange={(end) => copy.set({ end })}
        />
      </Field>
    </Dialog>
  );
}
