import { Activity, useState } from 'react';
import { joined } from '../../../words/figures.ts';
import {
  ColumnsPicker,
  ErrorLine,
  formatCount,
  HelpTip,
  SearchInput,
  UserText,
  Pager,
  Placeholder,
  RefreshButton,
  Table,
  TabList,
  ToneBadge,
  useOwnPosition,
  type Column,
} from '../../kit/index.ts';
import { useI18n } from '../../runtime/index.ts';
import { useAudience, useAudienceRead, useLatestAnswer } from '../audience.ts';
import { nameOf } from '../records.ts';
import { ConsentHistory } from './consent-history.tsx';
import { consentWords, type PermissionRow } from './consent-records.ts';

const VIEWS = ['all', 'documented', 'blocked', 'unknown'] as const;

/** Each contact's recorded consent. Nothing can be changed here. */
export default function AudiencePermissions() {
  const speech = useI18n();
  const { say, lang } = speech;
  const words = consentWords(speech);
  const { api } = useAudience();
  const [view, setView] = useState<(typeof VIEWS)[number]>('all');
  const [ask, setAsk] = useState({
    search: '',
    page: 0,
    sort: { key: 'name', direction: 'asc' as 'asc' | 'desc' },
  });
  const [open, setOpen] = useState<string>();
  useOwnPosition(open ?? '');
  const read = useAudienceRead(JSON.stringify([view, ask]), () => api.permissions(view, ask));
  const { shown, isOld } = useLatestAnswer(read);

  const views = {
    all: say('All contacts'),
    documented: say('Recorded consent'),
    blocked: say('Blocked & unsubscribed'),
    unknown: say('No recorded consent'),
  };
  const status = ({ status: state, consent, email_restricted }: PermissionRow) => (
    <span className="ns-row">
      <ToneBadge tone={state === 'active' ? 'default' : 'red'}>{words.state(state)}</ToneBadge>
      {consent.sms_opt_out && <ToneBadge tone="red">{say('SMS · Opted out')}</ToneBadge>}
      {consent.whatsapp_opt_out && <ToneBadge tone="red">{say('WhatsApp opt-out')}</ToneBadge>}
      {email_restricted && <ToneBadge tone="amber">{say('Email restriction — view details')}</ToneBadge>}
    </span>
  );

  const columns: Column<PermissionRow>[] = [
    {
      id: 'name',
      label: say('Contact'),
      sortable: true,
      stack: true,
      cell: (row) => (
        <>
          <UserText text={nameOf(row)} namesRow />
          <span className="ns-faint" dir="ltr">
            {joined(row.email, row.phone)}
          </span>
        </>
      ),
    },
    { id: 'status', label: say('Status'), sortable: true, cell: status },
    {
      id: 'occurred_at',
      label: say('Recorded change'),
      sortable: true,
      cell: ({ occurred_at }) => words.date(occurred_at),
    },
    {
      id: 'actor_id',
      label: say('By'),
      sortable: true,
      cell: ({ actor_kind }) => words.actor(actor_kind),
    },
    { id: 'source', label: say('Source'), cell: ({ source }) => words.source(source) },
    {
      id: 'details',
      label: say('Details'),
      isButtons: true,
      cell: ({ id }) => (
        <button type="button" className="ghost tiny-btn" onClick={() => setOpen(id)}>
          {say('History')}
        </button>
      ),
    },
  ];

  return (
    <>
      {open !== undefined && (
        <ConsentHistory key={open} contactId={open} onClose={() => setOpen(undefined)} />
      )}
      <Activity mode={open === undefined ? 'visible' : 'hidden'}>
        <TabList
          label={say('Permission filters')}
          items={VIEWS.map((id) => ({
            id,
            label: (
              <>
                {views[id]}
                {shown && <span className="ns-faint">{formatCount(shown.counts[id], lang)}</span>}
              </>
            ),
          }))}
          current={view}
          onChange={(next) => {
            setView(next);
            setAsk({ ...ask, page: 0 });
          }}
        />
        <div className="web-toolbar">
          <SearchInput
            label={say('Search contacts')}
            placeholder={say('Search name, phone or email')}
            value={ask.search}
            onChange={(text) => setAsk({ ...ask, search: text, page: 0 })}
          />
          <RefreshButton onClick={() => read.reload()} />
          <HelpTip label={say('Consent and restrictions')}>
            {say(
              'Active does not establish mailing consent. Restrictions include opt-outs, bounces and mail-service restrictions. Missing provenance is shown as not recorded. This screen reports evidence and does not change sending permissions.',
            )}
          </HelpTip>
          <span className="web-end">
            <ColumnsPicker tableId="permissions" columns={columns} />
          </span>
        </div>
        {read.error !== undefined && !shown ? (
          <ErrorLine text={say('Could not load data.')} onRetry={() => read.reload()} />
        ) : !shown ? (
          <Placeholder />
        ) : (
          <div className={isOld ? 'aud-old' : undefined} aria-busy={isOld}>
            <Table
              label={say('Mailing permissions')}
              tableId="permissions"
              rows={shown.rows}
              sort={ask.sort}
              onSort={(sort) => setAsk({ ...ask, sort, page: 0 })}
              onOpen={({ id }) => setOpen(id)}
              empty={say('No matching contacts')}
              columns={columns}
              narrowRow={{ title: (row) => <UserText text={nameOf(row)} />, sub: status }}
            />
          </div>
        )}
        <Pager
          page={ask.page}
          count={shown?.count ?? 0}
          disabled={isOld}
          setPage={(page) => setAsk({ ...ask, page })}
        />
      </Activity>
    </>
  );
}
