import { useState } from 'react';
import { messageOf } from '../../../shared/error-mark.ts';
import {
  ErrorLine,
  formatDateOrDash,
  Icon,
  LockedFields,
  UserText,
  Placeholder,
  statusTone,
  Table,
  ToneBadge,
  useStoredView,
  ViewToggle,
  type Column,
} from '../kit/index.ts';
import { useI18n, useRead } from '../runtime/index.ts';
import { useJourneyWords } from './words.ts';
import type { JourneyApi, JourneyWorkflow, LibraryQuery } from './requests.ts';
import { socialStarters, type Starter } from './starters.ts';

interface Props {
  api: JourneyApi;
  onOpen(journey: JourneyWorkflow): void;
  onCreate(): void;
  onStarter?(starter: Starter): void;
  prompt: string;
  onPrompt(text: string): void;
  onCreateWithAgent(): void;
  busy: boolean;
  error: string;
}

const atStart: LibraryQuery = { search: '', page: 0, sort: { key: 'updated', direction: 'desc' } };

/** The list of journeys, and the ways to create a new one. */
export function JourneyLibrary(props: Props) {
  const { api, onOpen, onCreate, onStarter, prompt, onPrompt, onCreateWithAgent, busy, error } = props;
  const { say, lang } = useI18n();
  const tx = useJourneyWords();
  const [view, setView] = useStoredView('workflows');
  const [ask, setAsk] = useState(atStart);
  const [typed, setTyped] = useState('');
  const read = useRead(JSON.stringify(ask), () => api.library(ask));
  const { rows = [], hasMore = false } = read.data ?? {};
  const isLoading = !read.data && read.error === undefined;

  const status = (row: JourneyWorkflow) => (
    <ToneBadge tone={statusTone(row.status)}>{tx(`workflow.status.${row.status}`)}</ToneBadge>
  );
  const updated = (row: JourneyWorkflow) => formatDateOrDash(row.updated_at, lang);
  const name = (row: JourneyWorkflow) => (
    <button type="button" className="web-link" disabled={busy} onClick={() => onOpen(row)}>
      <UserText text={row.name || tx('workflow.defaultName')} />
    </button>
  );
  const columns: Column<JourneyWorkflow>[] = [
    { id: 'name', label: tx('table.name'), sortable: true, cell: name },
    { id: 'status', label: tx('table.status'), sortable: true, cell: status },
    { id: 'updated', label: tx('table.updated'), sortable: true, cell: updated },
  ];

  return (
    <div className="journey-library">
      <div className="web-toolbar">
        <form
          className="journey-search"
          role="search"
          onSubmit={(event) => {
            event.preventDefault();
            setAsk({ ...ask, search: typed.trim(), page: 0 });
          }}
        >
          <input
            type="search"
            dir="auto"
            aria-label={tx('placeholder.search')}
            placeholder={tx('placeholder.search')}
            value={typed}
            onChange={({ target: { value } }) => {
              setTyped(value);
              if (!value) setAsk({ ...ask, search: '', page: 0 });
            }}
          />
          <button type="submit" className="ghost" aria-label={say('Search')}>
            <Icon name="search" size={14} />
          </button>
        </form>
        <span className="web-end ns-row">
          <ViewToggle value={view} onChange={setView} />
          <button type="button" className="primary" disabled={busy} onClick={onCreate}>
            {tx('workflow.blank')}
          </button>
        </span>
      </div>
      {error && <ErrorLine text={error} />}
      <details className="journey-more">
        <summary>{tx('studio.createWithAgent')}</summary>
        <LockedFields while={busy}>
          <textarea
            dir="auto"
            rows={3}
            aria-label={tx('workflow.promptPlaceholder')}
            placeholder={tx('workflow.promptPlaceholder')}
            value={prompt}
            onChange={({ target }) => onPrompt(target.value)}
          />
        </LockedFields>
        <button type="button" disabled={busy || !prompt.trim()} onClick={onCreateWithAgent}>
          {tx('workflow.createDraft')}
        </button>
      </details>
      {onStarter && (
        <details className="journey-more">
          <summary>{say('A flow for Instagram and Facebook')}</summary>
          <div className="journey-starters">
            {socialStarters(say, tx).map((starter) => (
              <button key={starter.id} type="button" disabled={busy} onClick={() => onStarter(starter)}>
                <strong>{starter.name}</strong>
                <span className="ns-faint">{starter.about}</span>
              </button>
            ))}
          </div>
        </details>
      )}
      {read.error !== undefined && <ErrorLine text={messageOf(read.error)} onRetry={() => read.reload()} />}
      {isLoading && <Placeholder />}
      {read.data && (
        <Table
          label={tx('workflow.listTitle')}
          view={view}
          rows={rows}
          columns={columns}
          sort={ask.sort}
          onSort={(sort) => setAsk({ ...ask, sort, page: 0 })}
          narrowRow={{ title: name, sub: updated, trail: status }}
          empty={<p className="empty">{tx('directory.noMatches')}</p>}
        />
      )}
      {(ask.page > 0 || hasMore) && (
        <nav className="web-pager" aria-label={say('Result pages')} data-each-click="">
          <button
            type="button"
            disabled={isLoading || !ask.page}
            onClick={() => setAsk({ ...ask, page: ask.page - 1 })}
          >
            {say('Previous')}
          </button>
          <button
            type="button"
            disabled={isLoading || !hasMore}
            onClick={() => setAsk({ ...ask, page: ask.page + 1 })}
          >
            {say('Next')}
          </button>
        </nav>
      )}
    </div>
  );
}
