import { useState, type ReactNode } from 'react';
import { asText } from '../../../screens/host/index.ts';
import {
  ColumnsPicker,
  Failure,
  formatCount,
  HelpTip,
  IconButton,
  Ltr,
  Options,
  Placeholder,
  RefreshButton,
  StatTile,
  Table,
  TextInput,
  useOneAction,
  type Column,
} from '../../kit/index.ts';
import { useI18n, useRead, useScreen } from '../../runtime/index.ts';
import { useAudience, useAudienceRead, useLatestAnswer } from '../audience.ts';
import { ChannelSelect } from '../sends/channel-select.tsx';
import { analyticsApi } from './analytics-api.ts';
import {
  eventTypes,
  EXPLORER_COLUMNS,
  explorerLabels,
  formatExplorerValue,
  HIDDEN_AT_FIRST,
  NO_FILTERS,
  trimDecimal,
  type ExplorerQuery,
  type ExplorerView,
} from './explorer-columns.ts';
import { explorerFileName } from './explorer-file.ts';
import { PeriodFields } from './message-metrics.tsx';
import { isValidPeriod, latestDays } from './report-period.ts';

const PAGE = 50;
type Row = Record<string, unknown>;

interface Props {
  view: ExplorerView;
  onView(view: ExplorerView): void;
}

/** One of the six detailed reports. Period and filters stay when the owner switches between them. */
export function AnalyticsExplorer({ view, onView }: Props) {
  const speech = useI18n();
  const { say, lang } = speech;
  const { saveFile } = useScreen();
  const { api } = useAudience();
  const [period, setPeriod] = useState(latestDays);
  const [filters, setFilters] = useState(NO_FILTERS);
  const [at, setAt] = useState({ view, page: 0 });
  const page = at.view === view ? at.page : 0;
  const { busy, error, run } = useOneAction(() => say('Export failed. Please retry.'));
  const query: ExplorerQuery = { view, period, page, filters };
  const isValid = isValidPeriod(period);
  const read = useAudienceRead(JSON.stringify([isValid, query]), async () => {
    const answer = isValid ? await analyticsApi(api.request).explore(query) : undefined;
    return answer && { view, ...answer };
  });
  const { shown: kept, isOld } = useLatestAnswer(read);
  const shown = kept?.view === view ? kept : undefined;

  function narrow(changes: Partial<typeof NO_FILTERS>) {
    setFilters({ ...filters, ...changes });
    setAt({ view, page: 0 });
  }
  const save = () =>
    run(async () => {
      const [csv, { platformCsv }] = await Promise.all([
        analyticsApi(api.request).exportPage(query),
        import('../../../shared/platform-csv.ts'),
      ]);
      await saveFile(explorerFileName(query), platformCsv(csv));
    });

  const labels = explorerLabels(say);
  const columns = EXPLORER_COLUMNS[view].map((key): Column<Row> => ({
    id: key,
    label: labels[key] ?? key,
    defaultHidden: HIDDEN_AT_FIRST.includes(key),
    cell: (row) =>
      view === 'links' && key === 'url' ? (
        <button
          type="button"
          className="web-link"
          onClick={() => {
            narrow({ url: asText(row.url), channel: asText(row.channel), event_type: 'click' });
            onView('events');
          }}
        >
          <Ltr text={asText(row.url)} />
        </button>
      ) : (
        <bdi>{formatExplorerValue(key, row[key], speech)}</bdi>
      ),
  }));
  const keyOf = (row: Row) =>
    asText(row.id) ||
    ['workflow_id', 'node_id', 'goal', 'url', 'channel', 'day', 'source_type']
      .map((key) => asText(row[key]))
      .join(':');
  const tableId = `analytics-explorer-${view}`;
  const failure =
    error ||
    (read.error !== undefined && say('Could not load this report. Refresh or narrow the date range.'));

  return (
    <>
      <div className="web-toolbar">
        <PeriodFields
          period={period}
          onChange={(changes) => {
            setPeriod({ ...period, ...changes });
            setAt({ view, page: 0 });
          }}
        />
        <Filters view={view} filters={filters} onChange={narrow} />
        <RefreshButton onClick={() => read.reload({ quiet: true })} />
        <HelpTip label={say('How to interpret these metrics?')}>
          <Explanation view={view} />
        </HelpTip>
        <span className="web-end">
          <ColumnsPicker tableId={tableId} columns={columns} columnsFrom={0} />
          <button type="button" disabled={busy || !isValid || isOld || !shown?.rows.length} onClick={save}>
            {say('Export page to CSV')}
          </button>
        </span>
      </div>
      {(view === 'events' || view === 'links') && filters.url && (
        <p className="ns-row">
          <Ltr text={filters.url} />
          <button type="button" onClick={() => narrow({ url: '' })}>
            {say('Clear URL filter')}
          </button>
        </p>
      )}
      <Failure>{!isValid && say('Choose a valid period of up to one year.')}</Failure>
      <Failure>{isValid && failure}</Failure>
      {isValid && !shown && read.error === undefined && <Placeholder />}
      {isValid && shown && (
        <div className={isOld ? 'aud-panel aud-old' : 'aud-panel'} aria-busy={isOld}>
          {view === 'conversions' && <Money money={shown.money} />}
          <div className="aud-metrics">
            {Object.entries(shown.totals).map(([key, value]) => (
              <StatTile
                key={key}
                label={labels[key] ?? key}
                displayValue={formatExplorerValue(key, value, speech)}
              />
            ))}
          </div>
          <Table
            key={view}
            label={say('Marketing data')}
            tableId={tableId}
            rows={shown.rows}
            rowKey={keyOf}
            columns={columns}
            empty={say('No recorded data matches these filters.')}
          />
          <nav className="web-pager" aria-label={say('Result pages')} data-each-click="">
            <span role="status">
              <bdi>
                {shown.count
                  ? `${page * PAGE + 1}–${Math.min((page + 1) * PAGE, shown.count)} / ${formatCount(shown.count, lang)}`
                  : 0}{' '}
                · UTC
              </bdi>
            </span>
            <IconButton
              icon="chevron"
              turns
              label={say('Previous')}
              className="ghost web-back"
              disabled={isOld || page === 0}
              onClick={() => setAt({ view, page: page - 1 })}
            />
            <IconButton
              icon="chevron"
              turns
              label={say('Next')}
              disabled={isOld || !shown.hasMore}
              onClick={() => setAt({ view, page: page + 1 })}
            />
          </nav>
        </div>
      )}
    </>
  );
}

function Explanation({ view }: { view: ExplorerView }) {
  const { say } = useI18n();
  if (view === 'conversions')
    return say(
      'Amounts retain decimal precision and are totaled separately by currency. Dates select event times in UTC, including refunds in the selected period.',
    );
  if (view === 'events' || view === 'links')
    return say(
      'Dates select event occurrences in UTC. Opens/clicks do not prove human attention. Delivery receipts do not measure video views. An IP is either observed on a tracking request or reported by an external source; each row identifies its origin.',
    );
  if (view === 'growth')
    return say(
      'Contacts created in the period, by current source and status. This is not historical list size or historical attribution.',
    );
  return say(
    'Dates select runs created in the period; outcomes are current. A configured goal is not necessarily a purchase. Goal rates count each run once.',
  );
}

function Money({
  money,
}: {
  money: { currency: string; net: string; purchases: string; refunds: string }[];
}) {
  const { say } = useI18n();
  return (
    <>
      <p className="ns-faint">
        {say(
          'Reports received from authenticated connections. Campaign attribution is explicitly supplied by the source; this is not bank verification or proof the campaign caused a purchase.',
        )}
      </p>
      <div className="aud-metrics">
        {money.map(({ currency, net, purchases, refunds }) => (
          <div key={currency} className="aud-money">
            <StatTile label={currency} displayValue={<Ltr text={trimDecimal(net)} />} />
            <span className="ns-faint">
              {say('Purchases')}: {trimDecimal(purchases)} · {say('Refunds')}: {trimDecimal(refunds)}
            </span>
          </div>
        ))}
      </div>
    </>
  );
}

interface FiltersProps {
  view: ExplorerView;
  filters: typeof NO_FILTERS;
  onChange(changes: Partial<typeof NO_FILTERS>): void;
}

/** The filters of the open report. If campaigns or workflows can't be read, only "all" is offered. */
function Filters({ view, filters, onChange }: FiltersProps) {
  const { say } = useI18n();
  const { api } = useAudience();
  const ofMessages = view === 'events' || view === 'links';
  const ofFlows = view === 'flows' || view === 'goals';
  const needs = ofMessages || view === 'conversions' ? 'campaigns' : ofFlows ? 'workflows' : '';
  const named = useRead(needs, async () => (needs ? analyticsApi(api.request)[needs]() : [])).data ?? [];

  const choice = (
    key: keyof typeof NO_FILTERS,
    label: string,
    options: [value: string, text: ReactNode][],
  ) => (
    <select
      aria-label={label}
      value={filters[key]}
      onChange={({ target }) => onChange({ [key]: target.value })}
    >
      <Options of={options} />
    </select>
  );
  const rows = named.map(({ id, name }): [string, string] => [id, name || id]);
  if (ofFlows) return choice('workflow_id', say('Flow'), [['', say('All flows')], ...rows]);
  if (view === 'conversions')
    return choice('campaign_id', say('Campaign'), [['', say('All campaigns and unattributed')], ...rows]);
  if (!ofMessages) return null;
  return (
    <>
      <ChannelSelect value={filters.channel} onChange={(channel) => onChange({ channel })} />
      {choice('campaign_id', say('Campaign'), [['', say('All campaigns')], ...rows])}
      {view === 'events' &&
        choice('event_type', say('Event'), [['', say('All events')], ...Object.entries(eventTypes(say))])}
      {choice('evidence_source', say('Evidence source'), [
        ['', say('All sources')],
        ['native', say('Platform records')],
        ['external', say('External reports')],
      ])}
      <TextInput
        className="aud-short"
        data-passing=""
        aria-label={say('Source namespace')}
        placeholder={say('All systems')}
        maxLength={80}
        value={filters.namespace}
        onChange={(namespace) => onChange({ namespace })}
      />
      <label className="web-inline">
        {say('Automated activity')}
        {choice('automation', say('Automated activity'), [
          ['all', say('All')],
          ['exclude_suspected', say('Exclude suspected automated')],
          ['suspected', say('Only suspected automated')],
        ])}
      </label>
    </>
  );
}
