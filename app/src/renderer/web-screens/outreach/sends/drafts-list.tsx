import { asRecord, asText } from '../../../screens/host/index.ts';
import {
  formatCount,
  Ltr,
  UserText,
  Table,
  useInSight,
  useOneAction,
  type Column,
  type View,
} from '../../kit/index.ts';
import { useI18n } from '../../runtime/index.ts';
import { useAudience } from '../audience.ts';
import { useWords } from '../words.ts';
import { channelLabel, type CampaignDraft } from './campaign-records.ts';
import { usePages } from '../use-pages.ts';

/** The campaign drafts, in a section that folds. Nothing is shown if there are none. */
export function CampaignDraftsList({ view }: { view: View }) {
  const { say, lang } = useI18n();
  const tx = useWords();
  const { api, compose, goToSection } = useAudience();
  const { read, rows, hasMore, loadMore, isLoadingMore, error } = usePages('drafts', api.sends.drafts);
  const {
    busy,
    error: openError,
    setError,
    run,
  } = useOneAction(() => say('This draft is unavailable. Refresh the list and try again.'));
  const isInSight = useInSight();
  const isLoading = isLoadingMore || (!read.data && read.error === undefined);
  if (!rows.length && error === undefined) return null;

  const open = (id: string) =>
    run(async () => {
      const draft = await api.sends.draft(id);
      if (!isInSight()) return; // the owner may be writing elsewhere
      if (await compose({ channel: asText(asRecord(draft.form).channel), draft }))
        goToSection('campaigns', { draft: id });
    });

  const failure = error !== undefined && say('Could not load drafts.');
  const columns: Column<CampaignDraft>[] = [
    {
      id: 'name',
      label: tx('table.name'),
      cell: ({ name }) => (
        <strong>
          <UserText text={name || say('Untitled campaign')} />
        </strong>
      ),
    },
    {
      id: 'channel',
      label: say('Channel'),
      cell: ({ channel }) => (channel ? channelLabel(channel, say) : say('Not selected')),
    },
    { id: 'status', label: tx('table.status'), cell: () => say('Draft, not sending') },
    {
      id: 'actions',
      label: say('Actions'),
      isButtons: true,
      cell: ({ id, name }) => (
        <button
          type="button"
          className="ghost"
          aria-label={`${say('Continue editing')}: ${name || say('Untitled campaign')}`}
          disabled={busy}
          onClick={() => open(id)}
        >
          {say('Continue editing')}
        </button>
      ),
    },
  ];
  return (
    <details className="aud-fields" aria-label={say('Campaign drafts')}>
      <summary>
        {say('Drafts')} · <Ltr text={`${formatCount(rows.length, lang)}${hasMore ? '+' : ''}`} />
        {failure && ` · ${failure}`}
      </summary>
      {(failure || openError) && (
        <p className="ns-row" role="alert">
          <span className="failure">{failure || openError}</span>
          <button
            type="button"
            disabled={isLoading}
            onClick={() => {
              setError('');
              void read.reload({ quiet: true });
            }}
          >
            {say('Refresh drafts')}
          </button>
        </p>
      )}
      <Table
        label={say('Campaign drafts')}
        hasSteadyRows
        tableId="drafts"
        view={view}
        rows={rows}
        columns={columns}
      />
      {isLoadingMore && <p role="status">{say('Loading drafts…')}</p>}
      {hasMore && (
        <button type="button" disabled={isLoading} onClick={loadMore}>
          {say('More drafts')}
        </button>
      )}
    </details>
  );
}
