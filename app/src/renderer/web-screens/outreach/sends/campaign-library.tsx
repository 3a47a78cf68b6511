import { useRef, useState } from 'react';
import { messageOf } from '../../../../shared/error-mark.ts';
import { joined } from '../../../words/figures.ts';
import {
  ColumnsPicker,
  ErrorLine,
  formatCount,
  formatDateOrDash,
  HeaderActions,
  lastPage,
  Options,
  Outcome,
  Pager,
  Placeholder,
  SearchForm,
  statusLabel,
  statusTone,
  Table,
  ToneBadge,
  useConfirmDialog,
  useDialogSubject,
  useOneAction,
  UserText,
  useStoredView,
  ViewToggle,
  type Column,
} from '../../kit/index.ts';
import { useI18n } from '../../runtime/index.ts';
import { useAudience, useAudienceRead, useLatestAnswer } from '../audience.ts';
import { useWords } from '../words.ts';
import { channelLabel, type CampaignFolder } from './campaign-records.ts';
import { FolderDialog } from './folder-dialog.tsx';
import { resumeCampaign } from './resuming.ts';
import { PAGE, type LibraryKind, type LibraryQuery, type sendsApi } from './sends-api.ts';

type Row = Awaited<ReturnType<ReturnType<typeof sendsApi>['library']>>['rows'][number];

const COLUMNS_FROM = 1000;
const STATUSES = ['draft', 'queued', 'sending', 'sent', 'failed', 'cancelled', 'paused'];
const OF_CAMPAIGNS = ['audience', 'status', 'total', 'delivered', 'failed'];
const NEWEST = { key: 'updated', direction: 'desc' } as const;
const atStart: LibraryQuery = {
  ...{ kind: 'campaigns', folder: '', search: '', status: '' },
  ...{ sort: NEWEST, page: 0 },
};

/** All campaigns, or all drafts, in their folders. */
export function CampaignLibrary() {
  const speech = useI18n();
  const { say, lang } = speech;
  const tx = useWords();
  const { api, goToSection, compose } = useAudience();
  const confirm = useConfirmDialog();
  const [view, setView] = useStoredView('campaigns');
  const [ask, setAsk] = useState(atStart);
  const [clearings, setClearings] = useState(0);
  /** The id of the only row whose select has all folders as options: hundreds of options in every row would be slow. */
  const [choosesFolder, setChoosesFolder] = useState('');
  const [dialog, setDialog] = useDialogSubject<{ folder?: CampaignFolder }>();
  const box = useRef<HTMLDivElement>(null);
  const { busy, error, setError, run } = useOneAction(undefined, box);

  const folders = useAudienceRead('folders', api.sends.folders);
  const read = useAudienceRead(JSON.stringify(ask), () => api.sends.library(ask));
  const failed = [read, folders].filter(({ error: failure }) => failure !== undefined);
  const readError = failed[0] && messageOf(failed[0].error);
  const { shown, isOld } = useLatestAnswer(read);
  const count = shown?.count ?? 0;
  if (!isOld && ask.page > lastPage(count, PAGE)) setAsk({ ...ask, page: lastPage(count, PAGE) });

  const { kind } = ask;
  const isDrafts = kind === 'drafts';
  const narrow = (changes: Partial<LibraryQuery>) => setAsk({ ...ask, ...changes, page: 0 });
  const folder = folders.data?.find(({ id }) => id === ask.folder);

  /** Reads the library again even after a failure: the change may have been made, or refused because of a newer one. */
  const change = (step: () => Promise<unknown>) => run(async () => void (await step()), undefined, readAgain);
  const readAgain = () => Promise.all([read.reload({ quiet: true }), folders.reload({ quiet: true })]);

  const resume = ({ id }: Row) =>
    change(() =>
      resumeCampaign(api.sends, id, ({ people, at }) => {
        const left = formatCount(people, lang);
        return confirm({
          title: say('Resume sending?'),
          message: at
            ? say('It continues on {0}. People who still get it: {1}', [
                formatDateOrDash(at, lang, { time: true }),
                left,
              ])
            : say('It continues right away, whatever time it was planned for. People who still get it: {0}', [
                left,
              ]),
          confirmLabel: say('Resume'),
        });
      }),
    );

  const nameOf = (row: Row) =>
    isDrafts ? row.name || say('Untitled draft') : row.name || row.subject || row.template_name;
  const title = (row: Row) => (
    <button
      type="button"
      className="web-link"
      disabled={busy}
      onClick={() => goToSection('campaigns', { [isDrafts ? 'draft' : 'campaign']: row.id })}
    >
      <UserText text={nameOf(row)} namesRow />
    </button>
  );
  const channelOf = ({ channel }: Row) =>
    channel ? channelLabel(channel, say) : say('Channel not selected');
  const status = (row: Row) => (
    <span className="ns-row">
      <ToneBadge tone={statusTone(row.status)}>{statusLabel(row.status, speech)}</ToneBadge>
      {row.channel === 'sms' && row.status === 'paused' && (
        <button type="button" className="tiny-btn" disabled={busy} onClick={() => resume(row)}>
          {say('Check connection and resume')}
        </button>
      )}
    </span>
  );
  const summary = (row: Row) => (
    <span className="ns-row">
      {status(row)}
      <span>{channelOf(row)}</span>
      {say('Delivered: {0} of {1}', [formatCount(row.delivered, lang), formatCount(row.total, lang)])}
    </span>
  );
  const inFolder = (row: Row) => (
    <select
      className="aud-folder"
      data-passing=""
      onFocus={() => setChoosesFolder(row.id)}
      aria-label={say('Folder for {0}', [nameOf(row)])}
      value={row.folder_id}
      disabled={busy || !folders.data}
      onChange={({ target: { value } }) => change(() => api.sends.moveToFolder(kind, row.id, value))}
    >
      <option value="">{say('Unfiled')}</option>
      <Options
        of={folders.data
          ?.filter(({ id }) => id === row.folder_id || row.id === choosesFolder)
          .map((one) => [one.id, one.name])}
      />
    </select>
  );
  const figure = (id: 'total' | 'delivered' | 'failed', label: string): Column<Row> => ({
    ...{ id, label, num: true, sortable: true },
    cell: (row) => formatCount(row[id], lang),
  });
  const all: Column<Row>[] = [
    {
      id: 'name',
      label: tx('table.name'),
      sortable: true,
      stack: true,
      cell: (row) => (
        <>
          {title(row)}
          <span className="ns-faint">{channelOf(row)}</span>
        </>
      ),
    },
    {
      id: 'audience',
      label: tx('table.list'),
      cell: ({ list_name }) => (list_name ? <UserText text={list_name} /> : '—'),
    },
    { id: 'status', label: tx('table.status'), sortable: true, cell: status },
    figure('total', tx('table.total')),
    figure('delivered', tx('table.delivered')),
    figure('failed', tx('table.failed')),
    {
      id: 'updated',
      label: tx('table.updated'),
      sortable: true,
      cell: ({ updated_at }) => formatDateOrDash(updated_at, lang, { time: true }),
    },
    { id: 'folder', label: say('Folder'), isButtons: true, cell: inFolder },
  ];
  const columns = all.filter(({ id }) => !isDrafts || !OF_CAMPAIGNS.includes(id));

  function showKind(next: LibraryKind) {
    setAsk({ ...ask, kind: next, page: 0, sort: NEWEST, status: '' });
  }
  function clear() {
    setClearings(clearings + 1);
    narrow({ search: '', status: '', folder: '' });
  }
  const isNarrowed = !!(ask.search || ask.status || ask.folder);

  const create = (className?: string) => (
    <button type="button" className={className} onClick={() => compose({})}>
      {say('New campaign')}
    </button>
  );

  return (
    <div className="aud-panel" ref={box}>
      <HeaderActions>{create('primary')}</HeaderActions>
      <div className="web-toolbar">
        <nav className="segmented" aria-label={tx('tabs.campaigns')}>
          {(['campaigns', 'drafts'] as const).map((one) => (
            <button
              key={one}
              type="button"
              aria-pressed={one === kind}
              aria-current={one === kind ? 'page' : undefined}
              onClick={() => one !== kind && showKind(one)}
            >
              {one === 'drafts' ? say('Drafts') : say('Campaigns')}
            </button>
          ))}
        </nav>
        <SearchForm
          key={clearings}
          label={say('Search campaigns')}
          onSearch={(search) => narrow({ search })}
        />
        {!isDrafts && (
          <select
            aria-label={tx('table.status')}
            value={ask.status}
            onChange={({ target }) => narrow({ status: target.value })}
          >
            <option value="">{say('All statuses')}</option>
            <Options of={STATUSES.map((one) => [one, statusLabel(one, speech)])} />
          </select>
        )}
        <select
          aria-label={say('Campaign folders')}
          value={ask.folder}
          onChange={({ target }) => narrow({ folder: target.value })}
        >
          <option value="">{say('All folders')}</option>
          <option value="none">{say('Unfiled')}</option>
          {folders.data?.map(({ id, name: label, counts }) => (
            <option key={id} value={id}>
              {label}
              {counts[kind] !== undefined && ` · ${formatCount(counts[kind], lang)}`}
            </option>
          ))}
        </select>
        {folder && (
          <button
            type="button"
            className="ghost"
            onClick={() => {
              setError('');
              setDialog({ folder });
            }}
          >
            {say('Manage folder')}
          </button>
        )}
        <button
          type="button"
          className="ghost"
          onClick={() => {
            setError('');
            setDialog({});
          }}
        >
          {say('New folder')}
        </button>
        <span className="web-end">
          {view === 'table' && (
            <ColumnsPicker
              tableId="campaigns"
              columns={columns}
              columnsFrom={COLUMNS_FROM}
              absentColumns={isDrafts ? OF_CAMPAIGNS : undefined}
            />
          )}
          <ViewToggle value={view} onChange={setView} />
        </span>
      </div>
      <Outcome error={error === readError ? '' : error} />
      {readError !== undefined && (
        <ErrorLine text={readError} onRetry={() => Promise.all(failed.map(({ reload }) => reload()))} />
      )}
      {!shown ? (
        read.error === undefined && <Placeholder />
      ) : (
        <div className={isOld ? 'aud-old' : undefined} aria-busy={isOld}>
          <Table
            key={kind}
            label={isDrafts ? say('Campaign drafts') : say('Campaigns')}
            tableId="campaigns"
            columnsFrom={COLUMNS_FROM}
            view={view}
            rows={shown.rows}
            columns={columns}
            sort={ask.sort}
            onSort={(sort) => narrow({ sort })}
            narrowRow={{
              title,
              sub: (row) =>
                isDrafts
                  ? joined(channelOf(row), formatDateOrDash(row.updated_at, lang, { time: true }))
                  : summary(row),
              button: inFolder,
            }}
            empty={
              <p className="empty">
                {isNarrowed
                  ? say('No campaigns match these filters.')
                  : say('Your campaigns and drafts will appear here.')}
                {isNarrowed ? (
                  <button type="button" className="ghost" onClick={clear}>
                    {say('Clear filters')}
                  </button>
                ) : (
                  create()
                )}
              </p>
            }
          />
        </div>
      )}
      {!!count && count <= PAGE && (
        <p className="muted" role="status">
          {formatCount(count, lang)} {say('items')}
        </p>
      )}
      {count > PAGE && (
        <Pager page={ask.page} count={count} disabled={isOld} setPage={(page) => setAsk({ ...ask, page })} />
      )}
      {dialog && (
        <FolderDialog
          folder={dialog.folder}
          readAgain={readAgain}
          onRemoved={() => narrow({ folder: '' })}
          onClose={() => setDialog(undefined)}
        />
      )}
    </div>
  );
}
