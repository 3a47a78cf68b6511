import { formatCount, Own, Table, type Column, type View } from '../../kit/index.ts';

import { useI18n } from '../../runtime/index.ts';
import { useAudience } from '../audience.ts';
import { useCopy } from '../copy.ts';
import { channelLabel, type CampaignDraft } from './campaign-records.ts';
import { usePages } from './use-pages.ts';

/** Folded, and absent where there are none. */
export function CampaignDraftsList({ view }: { view: View }) {
  const { say, lang } = useI18n();
  const tx = useCopy();
  const { api, goToSection } = useAudience();
  const { read, rows, hasMore, loadMore, isLoadingMore, error } = usePages('drafts', api.sends.drafts);
  const isLoading = isLoadingMore || (!read.data && read.error === undefined);
  if (!rows.length && error === undefined) return null;

  const failure = error !== undefined && say('Could not load drafts.');
  const columns: Column<CampaignDraft>[] = [
    {
      id: 'name',
      label: tx('table.name'),
      cell: ({ name }) => (
        <strong>
          <Own text={name || say('Untitled campaign')} />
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
      act: true,
      cell: ({ id, name }) => (
        <button
          type="button"
          className="ghost"
          aria-label={`${say('Continue editing')}: ${name || say('Untitled campaign')}`}
          onClick={() => goToSection('campaigns', { draft: id })}
        >
          {say('Continue editing')}
        </button>
      ),
    },
  ];
  return (
    <details className="aud-fields" aria-label={say('Campaign drafts')}>
      <summary>
        {say('Drafts')} · {formatCount(rows.length, lang)}
        {hasMore && ' +'}
        {failure && ` · ${failure}`}
      </summary>
      {failure && (
        <p className="ns-row" role="alert">
          <span className="failure">{failure}</span>
          <button type="button" disabled={isLoading} onClick={() => read.reload({ quiet: true })}>
            {say('Refresh drafts')}
          </button>
        </p>
      )}
      <Table label={say('Campaign drafts')} tableId="drafts" view={view} rows={rows} columns={columns} />
      {isLoadingMore && <p role="status">{say('Loading drafts…')}</p>}
      {hasMore && (
        <button type="button" disabled={isLoading} onClick={loadMore}>
          {say('More drafts')}
        </button>
      )}
    </details>
  );
}
