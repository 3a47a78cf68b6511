import { useId, useState } from 'react';
import {
  ColumnsPicker,
  ErrorLine,
  Failure,
  formatCount,
  formatDay,
  HelpTip,
  UserText,
  Pager,
  Placeholder,
  RefreshButton,
  StatTile,
  Table,
  TabList,
  TextInput,
  type Column,
  type TableSort,
} from '../../kit/index.ts';
import { useI18n } from '../../runtime/index.ts';
import { useAudience, useAudienceRead, useLatestAnswer } from '../audience.ts';
import { channelLabel } from '../sends/campaign-records.ts';
import { ChannelSelect } from '../sends/channel-select.tsx';
import { analyticsApi, METRICS, type MetricsRow } from './analytics-api.ts';
import { isValidPeriod, latestDays, type Period } from './report-period.ts';

const BREAKDOWNS = ['campaigns', 'daily', 'channels'] as const;

/** How many messages of a period were sent, delivered, read, opened or clicked. */
export function MessageMetrics() {
  const { say, lang } = useI18n();
  const { api } = useAudience();
  const id = useId();
  const [period, setPeriod] = useState(latestDays);
  const [channel, setChannel] = useState('');
  const [page, setPage] = useState(0);
  const [sort, setSort] = useState<TableSort>({ key: 'messages', direction: 'desc' });
  const [breakdown, setBreakdown] = useState<(typeof BREAKDOWNS)[number]>('campaigns');
  const isValid = isValidPeriod(period);
  const read = useAudienceRead(JSON.stringify([isValid, period, channel, page, sort]), async () =>
    isValid ? analyticsApi(api.request).metrics(period, channel, page, sort) : undefined,
  );
  const { shown, isOld } = useLatestAnswer(read);

  const labels = {
    messages: say('Messages'),
    sent: say('Sent'),
    delivered: say('Delivered'),
    read: say('Read on WhatsApp'),
    failed: say('Failed'),
    opened: say('Observed email opens'),
    clicked: say('Messages with clicks'),
  };
  const names = {
    campaigns: { tab: say('By campaign'), head: say('Campaign') },
    daily: { tab: say('By day'), head: say('Day') },
    channels: { tab: say('By channel'), head: say('Channel') },
  };
  const nameOf = (row: MetricsRow) =>
    breakdown === 'daily'
      ? formatDay(row.day, lang)
      : breakdown === 'channels'
        ? channelLabel(row.channel, say)
        : row.name || say('Direct messages');
  const isSortedThere = breakdown === 'campaigns';
  const columns: Column<MetricsRow>[] = [
    {
      id: 'name',
      label: names[breakdown].head,
      required: true,
      sortValue: (row) => row.name || row.day || row.channel,
      cell: (row) => <UserText text={nameOf(row)} />,
    },
    ...METRICS.map((key): Column<MetricsRow> => ({
      ...{ id: key, label: labels[key], num: true },
      sortValue: (row) => row[key],
      cell: (row) => formatCount(row[key], lang),
    })),
  ];
  const change = (changes: Partial<Period>) => {
    setPeriod({ ...period, ...changes });
    setPage(0);
  };
  const panelId = () => `${id}-panel`;

  return (
    <>
      <div className="web-toolbar">
        <PeriodFields period={period} onChange={change} />
        <ChannelSelect
          value={channel}
          onChange={(next) => {
            setChannel(next);
            setPage(0);
          }}
        />
        <RefreshButton onClick={() => read.reload({ quiet: true })} />
        <HelpTip label={say('What is measured?')}>
          {say(
            'Messages created in the selected UTC period, with current delivery outcomes. Each message is counted once per metric. Opens and clicks may include automated scanners and do not prove a human read.',
          )}
        </HelpTip>
      </div>
      {!isValid ? (
        <Failure>{say('Choose a valid range of up to one year.')}</Failure>
      ) : read.error !== undefined ? (
        <ErrorLine text={say('Could not load data.')} onRetry={() => read.reload()} />
      ) : !shown ? (
        <Placeholder />
      ) : (
        <div className={isOld ? 'aud-panel aud-old' : 'aud-panel'} aria-busy={isOld}>
          <div className="aud-metrics">
            {METRICS.map((key) => (
              <StatTile key={key} label={labels[key]} value={shown.totals[key]} />
            ))}
          </div>
          <DailyChart days={shown.daily} period={period} />
          <TabList
            label={say('Breakdown')}
            items={BREAKDOWNS.map((one) => ({ id: one, label: names[one].tab }))}
            current={breakdown}
            onChange={(next) => setBreakdown(next)}
            panelId={panelId}
          />
          <div id={panelId()} role="tabpanel" aria-label={names[breakdown].tab} className="aud-panel">
            <div className="web-toolbar">
              <span className="web-end">
                <ColumnsPicker tableId={`analytics-${breakdown}`} columns={columns} columnsFrom={0} />
              </span>
            </div>
            <Table
              key={breakdown}
              label={say('Messaging metrics')}
              tableId={`analytics-${breakdown}`}
              rows={shown[breakdown]}
              rowKey={(row) => row.id || row.day || row.channel}
              columns={columns}
              sort={isSortedThere ? sort : undefined}
              onSort={
                isSortedThere
                  ? (next) => {
                      setSort(next);
                      setPage(0);
                    }
                  : undefined
              }
              empty={say('No data to display')}
            />
            {isSortedThere && <Pager page={page} setPage={setPage} count={shown.count} disabled={isOld} />}
          </div>
        </div>
      )}
    </>
  );
}

function DailyChart({ days, period }: { days: MetricsRow[]; period: Period }) {
  const { say, lang } = useI18n();
  const most = Math.max(1, ...days.map(({ sent }) => sent));
  return (
    <section>
      <h2>
        {say('Sends by day')} <small className="ns-faint">UTC</small>
      </h2>
      {days.length ? (
        <>
          <ol className="aud-bars">
            {days.map(({ day, sent }) => {
              const words = `${formatDay(day, lang)}: ${formatCount(sent, lang)}`;
              return (
                <li
                  key={day}
                  data-tip={words}
                  aria-label={words}
                  className={sent ? undefined : 'none'}
                  style={{ blockSize: `${Math.max(1, (sent / most) * 100)}%` }}
                />
              );
            })}
          </ol>
          <p className="aud-ends ns-faint">
            <bdi>{formatDay(period.start, lang)}</bdi>
            <bdi>{formatDay(period.end, lang)}</bdi>
          </p>
        </>
      ) : (
        <p className="muted">{say('No messages in this period.')}</p>
      )}
    </section>
  );
}

export function PeriodFields({
  period: { start, end },
  onChange,
}: {
  period: Period;
  onChange(changes: Partial<Period>): void;
}) {
  const { say } = useI18n();
  return (
    <>
      <label className="web-inline">
        {say('From')}
        <TextInput data-passing="" type="date" value={start} onChange={(day) => onChange({ start: day })} />
      </label>
      <label className="web-inline">
        {say('To')}
        <TextInput data-passing="" type="date" value={end} onChange={(day) => onChange({ end: day })} />
      </label>
    </>
  );
}
