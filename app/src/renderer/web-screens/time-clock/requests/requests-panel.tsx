import { useState } from 'react';
import {
  HeaderActions,
  Switch,
  Table,
  useAsShown,
  useOneAction,
  useDialogSubject,
  UserText,
} from '../../kit/index.ts';
import { useI18n, useRead, useScreen } from '../../runtime/index.ts';
import { timeClockErrorText } from '../errors.ts';
import { formatDateKey, formatDateRange, formatWallTime } from '../format.ts';
import { joined } from '../../../words/figures.ts';
import { TimeClockLoaded } from '../parts.tsx';
import type { TimeClockRequestRow } from '../records.ts';
import { timeClock } from '../routes.ts';
import { useTimeClock } from '../time-clock.ts';
import { t, wordOf } from '../words.ts';
import { AddLeaveDialog } from './add-leave-dialog.tsx';

type Decision = 'approve' | 'reject';

export function RequestsPanel() {
  const { lang } = useI18n();
  const { toast } = useScreen();
  const { overview } = useTimeClock();
  const isAsShown = useAsShown();
  const [showsAll, showAll] = useState(false);
  const [isAdding, setAdding] = useDialogSubject<boolean>();
  const status = showsAll ? 'all' : 'pending';
  const requests = useRead(status, () => timeClock.requests(status));

  /** Whether the owner sees the current request: it may have been decided elsewhere, or have new dates. */
  async function isRequestShown(row: TimeClockRequestRow) {
    let now: TimeClockRequestRow[] = [];
    return isAsShown({
      seen: row,
      async read() {
        now = await timeClock.requests(status);
        return now.find(({ type, id }) => type === row.type && id === row.id);
      },
      show: () => requests.put(now),
    });
  }
  async function decide(row: TimeClockRequestRow, decision: Decision) {
    try {
      if (await isRequestShown(row)) {
        await timeClock.decide(row, decision);
        toast(t(decision === 'approve' ? 'approved' : 'rejected'), 'ok');
      }
      void overview.reload({ quiet: true });
    } catch (failure) {
      toast(timeClockErrorText(failure), 'error');
    }
    await requests.reload({ quiet: true });
  }

  const who = ({ employee_name }: TimeClockRequestRow) => <UserText text={employee_name} />;
  const what = ({ type, kind, part }: TimeClockRequestRow) =>
    type === 'corrections' ? t('timeFix') : joined(wordOf(kind), part === 'half' && t('halfDay'));
  function when({ type, start_date, end_date, start_time, end_time }: TimeClockRequestRow) {
    if (type === 'absences') return formatDateRange(start_date, end_date, lang);
    const times = [start_time, end_time].filter(Boolean).map((time) => formatWallTime(time, lang));
    return joined(formatDateKey(start_date, lang), times.join('–').replaceAll(' ', '\u00a0'));
  }
  const state = (row: TimeClockRequestRow) =>
    row.status === 'pending' ? (
      <DecideButtons onDecide={(decision) => decide(row, decision)} />
    ) : (
      <span className="muted">{wordOf(row.status)}</span>
    );

  return (
    <>
      <HeaderActions>
        <button type="button" className="primary" onClick={() => setAdding(true)}>
          {t('addLeave')}
        </button>
      </HeaderActions>
      <div className="web-toolbar">
        <span className="web-end">
          <Switch label={t('showDecided')} checked={showsAll} onChange={showAll} />
        </span>
      </div>
      <TimeClockLoaded read={requests}>
        {(rows) =>
          rows.length ? (
            <Table
              label={t('requests')}
              hasSteadyRows
              buttonNameColumns={['who', 'request', 'dates']}
              rows={rows}
              rowKey={({ type, id }) => `${type}-${id}`}
              columns={[
                { id: 'who', label: t('who'), cell: who },
                { id: 'request', label: t('request'), cell: what },
                { id: 'dates', label: t('dates'), cell: when },
                {
                  id: 'note',
                  label: t('note'),
                  cell: ({ note }) => (
                    <span className="muted">
                      <UserText text={note} />
                    </span>
                  ),
                },
                { id: 'status', label: t('status'), isButtons: true, cell: state },
              ]}
              narrowRow={{ title: who, sub: (row) => joined(what(row), when(row), row.note), trail: state }}
            />
          ) : (
            <p className="empty">{t('emptyRequests')}</p>
          )
        }
      </TimeClockLoaded>
      {isAdding && (
        <AddLeaveDialog
          onClose={() => setAdding()}
          onAdded={() => {
            setAdding();
            void overview.reload({ quiet: true });
            void requests.reload({ quiet: true });
          }}
        />
      )}
    </>
  );
}

/** Each request has its own buttons and state, so that the owner can decide the next one while an answer is awaited. */
function DecideButtons({ onDecide }: { onDecide(decision: Decision): Promise<void> }) {
  const { busy, run } = useOneAction();
  const press = (decision: Decision) => () => void run(() => onDecide(decision));
  return (
    <span className="tc-decide">
      <button type="button" disabled={busy} onClick={press('approve')}>
        {t('approve')}
      </button>
      <button type="button" className="ghost" disabled={busy} onClick={press('reject')}>
        {t('reject')}
      </button>
    </span>
  );
}
