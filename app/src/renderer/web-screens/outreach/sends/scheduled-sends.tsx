import { useRef, useState } from 'react';
import { messageOf } from '../../../../shared/error-mark.ts';
import { endCopies } from '../../../controls/working-copy.ts';
import { asText } from '../../../screens/host/index.ts';
import {
  ColumnsPicker,
  formatCount,
  HeaderActions,
  Outcome,
  Tick,
  UserText,
  Placeholder,
  RefreshButton,
  SearchForm,
  Table,
  useConfirmDialog,
  useInSight,
  useOneAction,
  useStoredView,
  ViewToggle,
  type Column,
} from '../../kit/index.ts';
import { templateDisplayName } from '../../messages/templates.ts';
import { useI18n, useScreen, type Speech } from '../../runtime/index.ts';
import { useAudience } from '../audience.ts';
import { channelLabel, isEditable, type Campaign } from './campaign-records.ts';
import { ChannelSelect } from './channel-select.tsx';
import { CampaignDraftsList } from './drafts-list.tsx';
import { UnsavedSendChanges } from './unsaved-send-changes.tsx';
import { askHowToResume } from './resuming.ts';
import { SendActions } from './send-actions.tsx';
import { SendCard, SendStatus, timeOf } from './send-card.tsx';
import type { ScheduledQuery } from './sends-api.ts';
import { usePages } from '../use-pages.ts';

/** On a narrower screen the table has no columns: the one with a send's actions would be out of sight. */
const COLUMNS_FROM = 1000;

/** The planned sends, each with the time in its own time zone. */
export default function ScheduledSendsAgenda() {
  const speech = useI18n();
  const { say, lang, localizeError } = speech;
  const { api, lists, compose } = useAudience();
  const { copyOf } = useScreen();
  const confirm = useConfirmDialog();
  const [view, setView] = useStoredView('scheduled');
  const [ask, setAsk] = useState<ScheduledQuery>({
    ...{ withPast: false, search: '', channel: '' },
    sort: { key: 'time', direction: 'asc' },
  });
  const pages = usePages(JSON.stringify(ask), (offset) => api.sends.scheduled(ask, offset));
  const { read, rows, error: readError } = pages;
  const [cancelling, setCancelling] = useState('');
  const box = useRef<HTMLDivElement>(null);
  const isInSight = useInSight();
  const { busy, notice, error, forget, run, stop, isStopping } = useOneAction(undefined, box);
  const isLoading = !read.data && read.error === undefined;
  const narrow = (changes: Partial<ScheduledQuery>) => {
    forget();
    setAsk({ ...ask, ...changes });
  };

  const change = ({ id, updated_at }: Campaign, status: 'paused' | 'queued' | 'cancelled') =>
    (status === 'queued' ? run : stop)(
      async () => {
        await api.sends.setStatus(id, status, updated_at);
        if (status === 'cancelled') endCopies(copyOf('planned send', id));
        if (status === 'cancelled') setCancelling((now) => (now === id ? '' : now));
        return say('Changes saved.');
      },
      `${status} ${id}`,
      // reads the list again, also after a refusal: the next try needs the send's new `updated_at`
      () => read.reload({ quiet: true }),
    );

  /** Reads the send first, because the list has only some of its fields. */
  const open = ({ id, channel }: Campaign, isEditing: boolean) =>
    run(async () => {
      const initial = await api.sends.fieldsOf(id);
      if (isInSight()) await compose({ channel, initial, isEditing, from: 'scheduled' });
    });

  async function resume(send: Campaign) {
    const way = await askHowToResume(send, (people) =>
      confirm({
        title: say('This time has passed'),
        message: say('It would go out right away. Contacts at last check: {0}', [formatCount(people, lang)]),
        confirmLabel: say('Send now'),
        cancelLabel: say('Choose another time'),
      }),
    );
    await (way === 'plan anew' ? open(send, true) : change(send, 'queued'));
  }

  const audienceOf = ({ list_name, listIds }: Campaign) => {
    const names = lists.filter(({ id }) => listIds.includes(id)).map(({ name }) => name);
    return list_name || names.join(' · ') || say('Filtered audience');
  };
  const shared = { change, resume, open, busy, isStopping, cancelling, setCancelling };
  const actions = (send: Campaign) => <SendActions send={send} {...shared} />;
  const name = (send: Campaign) =>
    isEditable(send) ? (
      <button type="button" className="web-link" disabled={busy} onClick={() => open(send, true)}>
        <UserText text={send.name} namesRow />
      </button>
    ) : (
      <strong>
        <UserText text={send.name} namesRow />
      </strong>
    );
  const message = (send: Campaign) => (
    <span className="muted">
      <UserText text={wordsOf(send, speech)} />
    </span>
  );
  const status = (send: Campaign) => (
    <>
      <SendStatus send={send} />{' '}
      {send.last_error && (
        <span className="failure" dir="auto">
          {localizeError(send.last_error)}
        </span>
      )}
    </>
  );
  const series = ({ schedule }: Campaign) =>
    schedule?.series_name ? (
      <span className="ns-faint">
        <UserText text={asText(schedule.series_name)} /> · {say('Send {0}', [asText(schedule.step_number)])}
      </span>
    ) : null;

  const columns: Column<Campaign>[] = [
    {
      id: 'name',
      label: say('Scheduled send'),
      ...{ sortable: true, stack: true },
      cell: (send) => (
        <>
          {name(send)}
          {message(send)}
          {series(send)}
        </>
      ),
    },
    {
      id: 'time',
      label: say('Send time'),
      ...{ sortable: true, stack: true },
      cell: (send) => (
        <>
          <span>{timeOf(send, lang)}</span>
          <bdi className="ns-faint">{send.zone}</bdi>
        </>
      ),
    },
    {
      id: 'channel',
      label: say('Channel'),
      sortable: true,
      cell: ({ channel }) => channelLabel(channel, say),
    },
    {
      id: 'audience',
      label: say('Audience'),
      ...{ sortable: true, stack: true },
      cell: (send) => (
        <>
          <UserText text={audienceOf(send)} />
          <span className="ns-faint">
            {formatCount(send.total, lang)} {say('contacts at last check')}
          </span>
        </>
      ),
    },
    { id: 'status', label: say('Status'), ...{ sortable: true, stack: true }, cell: status },
    { id: 'actions', label: say('Actions'), isButtons: true, cell: actions },
  ];

  return (
    <div className="aud-panel" ref={box}>
      <HeaderActions>
        <button
          type="button"
          className="primary"
          onClick={() => compose({ initial: { send_strategy: 'scheduled' }, from: 'scheduled' })}
        >
          {say('New campaign')}
        </button>
      </HeaderActions>
      <div className="web-toolbar">
        <SearchForm
          label={say('Find sends')}
          placeholder={say('Search sends…')}
          onSearch={(search) => narrow({ search })}
        />
        <ChannelSelect
          label={say('Filter by channel')}
          value={ask.channel}
          onChange={(channel) => narrow({ channel })}
        />
        <Tick
          label={say('Include past sends')}
          checked={ask.withPast}
          onChange={(withPast) => narrow({ withPast })}
        />
        <RefreshButton
          disabled={isLoading}
          onClick={() => {
            forget();
            void read.reload({ quiet: true });
          }}
        />
        <span className="web-end">
          {view === 'table' && (
            <ColumnsPicker tableId="schedules" columns={columns} columnsFrom={COLUMNS_FROM} />
          )}
          <ViewToggle value={view} onChange={setView} />
        </span>
      </div>
      <UnsavedSendChanges />
      <CampaignDraftsList view={view} />
      <Outcome error={error || (readError === undefined ? '' : messageOf(readError))} />
      {notice && (
        <p role="status" className="muted web-told">
          {notice}
        </p>
      )}
      {isLoading ? (
        <Placeholder label={say('Loading schedules…')} />
      ) : (
        <Table
          label={say('Scheduled sends')}
          tableId="schedules"
          columnsFrom={COLUMNS_FROM}
          view={view}
          rows={rows}
          columns={columns}
          sort={ask.sort}
          onSort={(sort) => narrow({ sort })}
          card={(send) => (
            <SendCard
              send={send}
              audience={audienceOf(send)}
              message={message(send)}
              actions={actions(send)}
            />
          )}
          narrowRow={{
            title: name,
            sub: (send) => (
              <>
                {timeOf(send, lang)} · <bdi>{send.zone}</bdi>
                <br />
                {send.schedule?.series_name ? (
                  <>
                    {series(send)}
                    <br />
                  </>
                ) : null}
                {status(send)}
              </>
            ),
            button: actions,
          }}
          empty={
            readError === undefined
              ? say('No sends to display. Create a campaign or change the filters.')
              : null
          }
        />
      )}
      {pages.hasMore && (
        <button type="button" disabled={pages.isLoadingMore} onClick={pages.loadMore}>
          {say('Load more schedules')}
        </button>
      )}
    </div>
  );
}

const wordsOf = (send: Campaign, speech: Speech) =>
  send.channel === 'sms'
    ? send.body_text
    : send.channel === 'email'
      ? send.subject
      : templateDisplayName({ name: send.template_name, body_text: send.body_text }, speech);
