import { useMemo, type ReactNode } from 'react';
import {
  ColumnsPicker,
  formatCount,
  HeaderActions,
  IconButton,
  Options,
  Placeholder,
  SearchInput,
  shortenText,
  statusLabel,
  statusTone,
  Table,
  ToneBadge,
  UserText,
  useStoredView,
  ViewToggle,
  type Column,
} from '../../kit/index.ts';
import { languageDisplayName, templateDisplayName } from '../../messages/templates.ts';
import { useI18n } from '../../runtime/index.ts';
import { useWords } from '../words.ts';
import {
  groupTemplateFamilies,
  TEMPLATE_FILTERS,
  type TemplateFamily,
  type TemplateFilter,
  type TemplateItem,
  type TemplateSource,
} from './template-items.ts';

interface Props {
  /** Templates that match the filter and the search. */
  items: TemplateItem[];
  allItems: TemplateItem[];
  search: string;
  onSearch(text: string): void;
  filter: TemplateFilter;
  onFilter(filter: TemplateFilter): void;
  isLoading: boolean;
  isBusy: boolean;
  onOpen(item: TemplateItem, startsWith?: 'delete'): void;
  onCreate(): void;
  onRefresh(): unknown;
  /** Chooses the WhatsApp number whose templates are listed. */
  connectionControls: ReactNode;
}

export function TemplateLibrary(props: Props) {
  const { items, allItems, search, onSearch, filter, onFilter, isBusy, onOpen, onCreate, onRefresh } = props;
  const speech = useI18n();
  const { say, lang } = speech;
  const tx = useWords();
  const [view, setView] = useStoredView('templates');
  const families = useMemo(() => groupTemplateFamilies(items, lang), [items, lang]);
  const filters: Record<TemplateFilter, string> = {
    all: say('All templates'),
    official: say('WhatsApp templates'),
    local: say('WhatsApp drafts'),
    email: say('Email templates'),
    approved: say('Approved'),
    pending: say('Pending'),
    rejected: say('Rejected'),
  };
  const sources: Record<TemplateSource, string> = {
    official: say('WhatsApp'),
    local: say('Draft'),
    email: say('Email'),
  };
  const displayName = ({ preferred }: TemplateFamily) =>
    templateDisplayName({ ...preferred.raw, name: preferred.name, body: preferred.body }, speech);
  const languages = ({ preferred, languages: all }: TemplateFamily) => {
    const label = languageDisplayName(preferred.language, lang);
    return all.length > 1 ? `${label} ${say('+{0} more', [all.length - 1])}` : label;
  };
  const title = (family: TemplateFamily) => (
    <button type="button" className="web-link" onClick={() => onOpen(family.preferred)}>
      <UserText text={displayName(family)} namesRow />
    </button>
  );
  const name = (family: TemplateFamily) => (
    <>
      {title(family)}
      <span className="ns-faint" dir="auto">
        {shortenText(family.preferred.body) || say('No text')}
      </span>
    </>
  );
  const status = ({ preferred }: TemplateFamily) => (
    <ToneBadge tone={statusTone(preferred.status)}>{statusLabel(preferred.status, speech)}</ToneBadge>
  );
  const actions = (family: TemplateFamily) => {
    const { preferred, source } = family;
    const title = displayName(family);
    return (
      <span className="ns-row">
        <button
          type="button"
          className="ghost tiny-btn"
          aria-label={`${source === 'email' ? say('View') : say('Edit')} · ${title}`}
          disabled={isBusy}
          onClick={() => onOpen(preferred)}
        >
          {source === 'email' ? say('View') : say('Edit')}
        </button>
        {source !== 'email' && (
          <IconButton
            small
            icon="trash"
            label={`${say('Delete')} · ${title}`}
            data-tip={say('Delete')}
            disabled={isBusy}
            onClick={() => onOpen(preferred, 'delete')}
          />
        )}
      </span>
    );
  };
  const columns: Column<TemplateFamily>[] = [
    { id: 'name', label: tx('table.name'), stack: true, sortValue: displayName, cell: name },
    {
      id: 'source',
      label: say('Type'),
      sortValue: ({ source }) => source,
      cell: ({ source }) => sources[source],
    },
    { id: 'language', label: say('Language'), sortValue: languages, cell: languages },
    {
      id: 'status',
      label: tx('table.status'),
      sortValue: ({ preferred }) => statusLabel(preferred.status, speech),
      cell: status,
    },
    { id: 'actions', label: say('Actions'), isButtons: true, cell: actions },
  ];
  const isNarrowed = !!search.trim() || filter !== 'all';
  const create = (
    <button type="button" className="primary" disabled={isBusy} onClick={onCreate}>
      {say('New template')}
    </button>
  );

  const list = (
    <>
      <p className="muted" role="status">
        {say('Templates: {0}', [formatCount(families.length, lang)])}
        {' · '}
        {say('With all languages: {0}', [formatCount(allItems.length, lang)])}
      </p>
      <Table
        label={say('Templates')}
        tableId="templates"
        view={view}
        rows={families}
        rowKey={({ key }) => key}
        columns={columns}
        search={search}
        narrowRow={{
          title,
          sub: (family) => (
            <span className="ns-row">
              {status(family)}
              {languages(family)}
            </span>
          ),
          button: actions,
        }}
        empty={
          <p className="empty">
            {isNarrowed
              ? say('No templates match. Try another search or filter.')
              : say('No templates yet. WhatsApp approves a message once, and then you can send it to many.')}
            {!isNarrowed && create}
          </p>
        }
      />
    </>
  );
  return (
    <div className="aud-panel">
      <HeaderActions>{create}</HeaderActions>
      <div className="web-toolbar">
        <SearchInput label={say('Search templates')} value={search} onChange={onSearch} />
        <select
          aria-label={say('Filter templates')}
          value={filter}
          onChange={({ target }) => onFilter(target.value as TemplateFilter)}
        >
          <Options of={TEMPLATE_FILTERS.map((one) => [one, filters[one]])} />
        </select>
        <span className="web-end">
          {view === 'table' && <ColumnsPicker tableId="templates" columns={columns} />}
          <ViewToggle value={view} onChange={setView} />
        </span>
      </div>
      <details className="aud-fields">
        <summary>{say('WhatsApp account')}</summary>
        {props.connectionControls}
        <button type="button" disabled={isBusy} onClick={onRefresh}>
          {say('Load templates from WhatsApp')}
        </button>
      </details>
      {props.isLoading ? <Placeholder /> : list}
    </div>
  );
}
