import { startTransition, useMemo, useState } from 'react';
import { searchable } from '../../../words/searchable.ts';
import {
  ColumnsPicker,
  formatCount,
  formatDateOrDash,
  HeaderActions,
  IconButton,
  SearchInput,
  UserText,
  Placeholder,
  Table,
  useConfirmDialog,
  useInSight,
  useStoredView,
  ViewToggle,
  type Column,
} from '../../kit/index.ts';
import { useI18n } from '../../runtime/index.ts';
import { useAudience } from '../audience.ts';
import { sourceWord, useWords } from '../words.ts';
import type { AudienceList } from '../records.ts';
import { NewListPanel } from './new-list-builder.tsx';

/** A search field. Filtering thousands of rows is a React transition, so that each typed letter shows at once. */
function ListSearch({ label, onSearch }: { label: string; onSearch(text: string): void }) {
  const [typed, setTyped] = useState('');
  return (
    <SearchInput
      label={label}
      value={typed}
      onChange={(text) => {
        setTyped(text);
        startTransition(() => onSearch(text));
      }}
    />
  );
}

export default function ListDirectory() {
  const { say, lang } = useI18n();
  const tx = useWords();
  const sourceOf = ({ source_type }: AudienceList) => sourceWord(source_type, say) ?? say('Other');
  const { api, dashboard, lists, busy, run, goToSection } = useAudience();
  const confirmDialog = useConfirmDialog();
  const [view, setView] = useStoredView('lists');
  const [search, setSearch] = useState('');
  const [clearings, setClearings] = useState(0);
  const [isBuilding, setBuilding] = useState(false);
  const isInSight = useInSight();

  const known = useMemo(
    () =>
      lists
        .map((list) => ({ list, text: searchable(`${list.name} ${list.description}`) }))
        .sort(({ list: one }, { list: other }) => (one.updated_at < other.updated_at ? 1 : -1)),
    [lists],
  );
  const rows = useMemo(() => {
    const wanted = searchable(search.trim());
    return known.filter(({ text }) => text.includes(wanted)).map(({ list }) => list);
  }, [known, search]);

  const open = ({ id }: AudienceList) => goToSection('contacts', { list: id });

  async function archive({ id, name }: AudienceList) {
    const isMeant = await confirmDialog({
      title: tx('directory.archiveConfirm', { name }),
      message: say('Contacts stay in your account. The list will no longer appear here.'),
      confirmLabel: tx('directory.archive'),
      cancelLabel: tx('directory.cancel'),
      danger: true,
      dedupeKey: `audience-list-${id}`,
    });
    if (isMeant) await run(async () => void (await api.archiveList(id)));
  }

  function clearSearch() {
    setSearch('');
    setClearings(clearings + 1);
  }

  if (isBuilding)
    return (
      <NewListPanel
        api={api}
        lists={lists}
        onClose={() => setBuilding(false)}
        onCreated={async (list, message) => {
          await run(async () => ({ message }));
          setBuilding(false);
          if (isInSight()) open(list);
        }}
      />
    );

  const columns: Column<AudienceList>[] = [
    {
      id: 'name',
      label: tx('table.name'),
      sortValue: ({ name }) => name,
      cell: ({ name }) => <UserText text={name} />,
    },
    {
      id: 'description',
      label: tx('field.description'),
      sortValue: (list) => list.description || sourceOf(list),
      cell: (list) => (
        <span className="muted">
          {list.description ? <UserText text={list.description} /> : sourceOf(list)}
        </span>
      ),
    },
    {
      id: 'count',
      label: tx('metrics.contacts'),
      num: true,
      sortValue: ({ contacts_count }) => contacts_count,
      cell: ({ contacts_count }) => formatCount(contacts_count, lang),
    },
    {
      id: 'updated',
      label: tx('table.updated'),
      sortValue: ({ updated_at }) => updated_at,
      cell: ({ updated_at }) => formatDateOrDash(updated_at, lang),
    },
    { id: 'actions', label: tx('directory.archive'), isButtons: true, cell: archiveButton },
  ];

  function archiveButton(list: AudienceList) {
    return (
      <IconButton
        small
        icon="archive"
        label={`${tx('directory.archive')}: ${list.name}`}
        data-tip={tx('directory.archive')}
        disabled={busy}
        onClick={() => void archive(list)}
      />
    );
  }

  return (
    <>
      <HeaderActions>
        <button type="button" className="primary" disabled={busy} onClick={() => setBuilding(true)}>
          {tx('panel.newList')}
        </button>
      </HeaderActions>
      <div className="web-toolbar">
        <ListSearch key={clearings} label={tx('directory.searchLists')} onSearch={setSearch} />
        <span className="web-end">
          {view === 'table' && <ColumnsPicker tableId="lists" columns={columns} />}
          <ViewToggle value={view} onChange={setView} />
        </span>
      </div>
      {!dashboard.data ? (
        dashboard.error === undefined && <Placeholder />
      ) : (
        <Table
          label={tx('panel.allLists')}
          tableId="lists"
          view={view}
          columns={columns}
          rows={rows}
          search={search}
          onOpen={open}
          narrowRow={{
            title: ({ name }) => <UserText text={name} />,
            sub: (list) => (list.description ? <UserText text={list.description} /> : sourceOf(list)),
            trail: ({ contacts_count }) => formatCount(contacts_count, lang),
            button: archiveButton,
          }}
          card={(list) => (
            <>
              <button type="button" className="aud-list-card" onClick={() => open(list)}>
                <span className="aud-monogram" aria-hidden="true">
                  {[...list.name.trim()][0]}
                </span>
                <span className="set-text">
                  <strong dir="auto" data-row-name="">
                    {list.name}
                  </strong>
                  <span className="muted" dir="auto">
                    {list.description || sourceOf(list)}
                  </span>
                  <span className="ns-faint">
                    {say('Contacts: {0}', [formatCount(list.contacts_count, lang)])}
                    {' · '}
                    {formatDateOrDash(list.updated_at, lang)}
                  </span>
                </span>
              </button>
              {archiveButton(list)}
            </>
          )}
          empty={
            search.trim() ? (
              <p className="empty">
                {tx('directory.noMatches')}
                <button type="button" className="ghost" onClick={clearSearch}>
                  {say('Clear search')}
                </button>
              </p>
            ) : (
              <p className="empty">
                {tx('empty.noLists')}
                <button type="button" disabled={busy} onClick={() => setBuilding(true)}>
                  {tx('panel.newList')}
                </button>
              </p>
            )
          }
        />
      )}
    </>
  );
}
