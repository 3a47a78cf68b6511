import { Activity, useEffect, useMemo, useState } from 'react';
import { messageOf } from '../../../../shared/error-mark.ts';
import {
  ColumnsPicker,
  deferredFeature,
  ErrorLine,
  formatCount,
  HeaderActions,
  lastPage,
  Options,
  Pager,
  Placeholder,
  SearchForm,
  statusLabel,
  Table,
  useDialogSubject,
  useOwnPosition,
  UserText,
  useStoredView,
  ViewToggle,
} from '../../kit/index.ts';
import { useI18n } from '../../runtime/index.ts';
import { PAGE_SIZE } from '../audience-api.ts';
import { useAudience, useAudienceRead, useLatestAnswer, type SectionProps } from '../audience.ts';
import { useWords } from '../words.ts';
import { nameOf, type AudienceContact } from '../records.ts';
import { AddContactDialog, ImportDialog } from './contact-dialogs.tsx';
import { contactColumns } from './contact-columns.tsx';

const AudienceContactProfile = deferredFeature(() => import('./contact-profile.tsx'));

/** The address names the list whose contacts are shown (`?list=`). */
export default function ContactDirectory({ query }: SectionProps) {
  const speech = useI18n();
  const { lang, say } = speech;
  const tx = useWords();
  const { api, dashboard, lists, busy, goToSection } = useAudience();
  const asked = query.get('list') ?? '';
  const list = !dashboard.data || lists.some(({ id }) => id === asked) ? asked : '';
  const [view, setView] = useStoredView('contacts');
  const [ask, setAsk] = useState({
    search: '',
    page: 0,
    sort: { key: 'updated', direction: 'desc' as 'asc' | 'desc' },
  });
  const [open, setOpen] = useState<{ id: string; kind: string }>();
  useOwnPosition(open?.id ?? '');
  const [dialog, setDialog] = useDialogSubject<'add' | 'import'>();

  // another list starts at its first page
  const [shownList, setShownList] = useState(list);
  if (shownList !== list) {
    setShownList(list);
    setAsk({ ...ask, page: 0 });
    setOpen(undefined);
  }

  const contacts = useAudienceRead(JSON.stringify([ask, list]), () => api.contacts(ask, list));
  const { shown, isOld } = useLatestAnswer(contacts);
  const count = shown?.count ?? 0;
  useEffect(() => {
    // after a narrower search, or when a list was archived, this page may no longer exist
    if (contacts.data && ask.page > lastPage(contacts.data.count, PAGE_SIZE))
      setAsk({ ...ask, page: lastPage(contacts.data.count, PAGE_SIZE) });
  }, [contacts.data]);

  const choose = (id: string) => goToSection('contacts', id ? { list: id } : {}, { replace: true });
  const show = ({ id }: AudienceContact, kind: string) => setOpen({ id, kind });
  const columns = useMemo(() => contactColumns(speech, tx, show), [speech.say, tx]);

  const addButton = (
    <button type="button" className="primary" disabled={busy} onClick={() => setDialog('add')}>
      {tx('panel.addContact')}
    </button>
  );
  return (
    <>
      {open && (
        <AudienceContactProfile
          key={open.id}
          contactId={open.id}
          initialKind={open.kind}
          onClose={() => setOpen(undefined)}
        />
      )}
      <Activity mode={open ? 'hidden' : 'visible'}>
        <HeaderActions>
          <button type="button" disabled={busy || !lists.length} onClick={() => setDialog('import')}>
            {tx('panel.import')}
          </button>
          {addButton}
        </HeaderActions>
        <div className="web-toolbar">
          <SearchForm
            label={tx('placeholder.search')}
            onSearch={(search) => setAsk({ ...ask, search, page: 0 })}
          />
          <select aria-label={tx('field.list')} value={list} onChange={({ target }) => choose(target.value)}>
            <option value="">{tx('directory.allContacts')}</option>
            <Options of={lists.map(({ id, name }) => [id, name])} />
          </select>
          <span className="muted" role="status">
            {shown ? say('Contacts: {0}', [formatCount(count, lang)]) : '…'}
          </span>
          <span className="web-end">
            {view === 'table' && <ColumnsPicker tableId="contacts" columns={columns} />}
            <ViewToggle value={view} onChange={setView} />
          </span>
        </div>
        {contacts.error !== undefined && !shown ? (
          <ErrorLine text={messageOf(contacts.error)} onRetry={() => contacts.reload()} />
        ) : !shown ? (
          <Placeholder label={tx('status.loading')} />
        ) : (
          <div className={isOld ? 'aud-old' : undefined} aria-busy={isOld}>
            <Table
              label={tx('directory.allContacts')}
              tableId="contacts"
              view={view}
              columns={columns}
              rows={shown.rows}
              sort={ask.sort}
              onSort={(sort) => setAsk({ ...ask, sort, page: 0 })}
              onOpen={(contact) => show(contact, 'all')}
              narrowRow={{
                title: (contact) => <UserText text={nameOf(contact)} />,
                sub: ({ email, phone }) => <bdi dir="ltr">{phone || email}</bdi>,
                trail: ({ status }) => (status === 'active' ? null : statusLabel(status, speech)),
              }}
              empty={
                ask.search ? (
                  tx('directory.noMatches')
                ) : list ? (
                  tx('empty.noContacts')
                ) : (
                  <p className="empty">
                    {tx('empty.firstContact')}
                    {addButton}
                  </p>
                )
              }
            />
          </div>
        )}
        <Pager page={ask.page} count={count} disabled={isOld} setPage={(page) => setAsk({ ...ask, page })} />
      </Activity>
      {dialog === 'add' && <AddContactDialog list={list} onClose={() => setDialog(undefined)} />}
      {dialog === 'import' && <ImportDialog list={list} onClose={() => setDialog(undefined)} />}
    </>
  );
}
