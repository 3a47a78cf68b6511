import { useState, type ReactNode } from 'react';
import { useNavigate } from 'react-router';
import {
  Table,
  ToneBadge,
  useDialogSubject,
  UserText,
  type Column,
  type NarrowRow,
} from '../../kit/index.ts';
import { useEvery, useI18n, useWhileShown } from '../../runtime/index.ts';
import { formatClock, formatNumber, formatSince, formatWallTime, isClockTime, todayKey } from '../format.ts';
import { joined } from '../../../words/figures.ts';
import { TimeClockLoaded } from '../parts.tsx';
import type { OpenShift, TimeClockOverview } from '../records.ts';
import { useTimeClock } from '../time-clock.ts';
import { t, wordOf } from '../words.ts';
import { inNow, type InRow } from './board-lists.ts';
import { ClockOutDialog } from './clock-out-dialog.tsx';

const REFRESH_MS = 60_000;

export function TodayBoard() {
  const { overview } = useTimeClock();
  const navigate = useNavigate();
  // reads again after a visit to another tab; the page itself reads the overview only when the whole screen is opened
  useWhileShown(() => void overview.reload({ quiet: true }));
  useEvery(REFRESH_MS, () => overview.reload({ quiet: true }), { whileHidden: true });
  return (
    <TimeClockLoaded read={overview}>
      {(day) =>
        day.setup_done || day.employees ? (
          <Board day={day} />
        ) : (
          <div className="empty">
            <strong>{t('firstRun')}</strong>
            <div className="modal-actions">
              <button type="button" onClick={() => navigate('/time-clock/settings')}>
                {t('settings')}
              </button>
              <button
                type="button"
                className="primary"
                onClick={() => navigate('/time-clock/employees', { state: { add: true } })}
              >
                {t('addEmployees')}
              </button>
            </div>
          </div>
        )
      }
    </TimeClockLoaded>
  );
}

type ListName = 'in' | 'notIn' | 'missing' | 'leave';

interface List {
  name: ListName;
  word: string;
  count: number;
  table: ReactNode;
}

function Board({ day }: { day: TimeClockOverview }) {
  const { lang } = useI18n();
  const { tz } = useTimeClock();
  const [chosen, choose] = useState<ListName>('in');
  const [leaving, setLeaving] = useDialogSubject<OpenShift>();
  const today = day.today || todayKey(tz);

  const since = (row: OpenShift) => formatSince(row.since, lang, tz, today);
  const clockOut = (row?: OpenShift) =>
    row && (
      <button type="button" onClick={() => setLeaving(row)}>
        {t('clockOut')}
      </button>
    );
  function list<Row extends { employee_id: string; name: string; isLate?: boolean }>(
    name: ListName,
    word: string,
    empty: string,
    rows: Row[],
    columns: Column<Row>[],
    narrowRow: Omit<NarrowRow<Row>, 'title'>,
  ): List {
    const person = (row: Row) => <UserText text={row.name} namesRow />;
    const named = (row: Row) => (
      <>
        {person(row)} {row.isLate && <ToneBadge tone="amber">{t('late')}</ToneBadge>}
      </>
    );
    const table = rows.length ? (
      <Table
        label={word}
        rows={rows}
        rowKey={({ employee_id }) => employee_id}
        columns={[{ id: 'name', label: t('name'), cell: named }, ...columns]}
        narrowRow={{ title: person, ...narrowRow }}
      />
    ) : (
      <p className="empty">{empty}</p>
    );
    return { name, word, count: rows.length, table };
  }

  const lists = [
    list<InRow>(
      'in',
      t('inNow'),
      t('emptyIn'),
      inNow(day),
      [
        {
          id: 'since',
          label: t('since'),
          cell: since,
        },
        {
          id: 'place',
          label: t('place'),
          cell: (row) => (
            <>
              <UserText text={row.site_name} />{' '}
              {!row.inside && <ToneBadge tone="amber">{t('outside')}</ToneBadge>}
            </>
          ),
        },
        { id: 'out', label: t('clockOut'), isButtons: true, cell: ({ missing }) => clockOut(missing) },
      ],
      {
        sub: (row) => joined(since(row), row.site_name, !row.inside && t('outside'), row.isLate && t('late')),
        trail: ({ missing }) => clockOut(missing),
      },
    ),
    list(
      'notIn',
      t('notInYet'),
      t('emptyNotIn'),
      day.not_in,
      [{ id: 'expected', label: t('expected'), cell: expected }],
      { trail: expected },
    ),
    list<OpenShift>(
      'missing',
      t('missingExit'),
      t('emptyMissing'),
      day.missing_out,
      [
        { id: 'since', label: t('since'), cell: since },
        { id: 'out', label: t('clockOut'), isButtons: true, cell: clockOut },
      ],
      { sub: since, trail: clockOut },
    ),
    list(
      'leave',
      t('onLeave'),
      t('emptyLeave'),
      day.on_absence,
      [{ id: 'type', label: t('type'), cell: ({ kind }) => wordOf(kind) }],
      { trail: ({ kind }) => wordOf(kind) },
    ),
  ];

  function expected({ expected_start_local, expected_start }: TimeClockOverview['not_in'][number]) {
    const clock = [expected_start_local, expected_start].find(isClockTime);
    return clock ? formatWallTime(clock, lang) : formatClock(expected_start, lang, tz);
  }

  return (
    <>
      <div className="web-counters tc-counters" role="group" aria-label={t('today')}>
        {lists.map(({ name, word, count }) => (
          <button
            key={name}
            type="button"
            data-list={name}
            aria-pressed={name === chosen}
            onClick={() => choose(name)}
          >
            <strong>{formatNumber(count, lang)}</strong>
            <span>{word}</span>
          </button>
        ))}
      </div>
      {lists.find(({ name }) => name === chosen)?.table}
      {leaving && <ClockOutDialog shift={leaving} onClose={() => setLeaving(undefined)} />}
    </>
  );
}
