import { useEffect, useRef, useState } from 'react';
import { messageOf } from '../../../../shared/error-mark.ts';
import { copiesIn } from '../../../controls/working-copy.ts';
import {
  ErrorLine,
  FilterChip,
  formatMessageTime,
  lastPage,
  Ltr,
  SearchInput,
  UserText,
  Pager,
  Placeholder,
  RefreshButton,
  shortenText,
  Table,
  ToneBadge,
  useStoredView,
  useWideScreen,
  WideBox,
  ViewToggle,
} from '../../kit/index.ts';
import { useI18n, useWhileShown, useScreen } from '../../runtime/index.ts';
import { PAGE_SIZE } from '../audience-api.ts';
import { useAudience, useAudienceRead, useLatestAnswer, type SectionProps } from '../audience.ts';
import { useWords } from '../words.ts';
import { ContactAvatar } from './contact-avatar.tsx';
import { ConversationThread } from './conversation-thread.tsx';
import {
  conversationStatus,
  FILTERS,
  lineOf,
  type ConversationFilter,
  type WhatsAppConversation,
} from './conversation-records.ts';

const SEARCH_AFTER_MS = 250;
/**
 * The list has columns from this width on. Beside a conversation, only a screen of the second width leaves it that
 * room.
 */
const COLUMNS_FROM = 560;
const COLUMNS_BESIDE_FROM = 1000;

/** Opens the conversation in the address, else one with a half-written reply, else the newest on wide screens. */
export default function Conversations({ query }: SectionProps) {
  const { say, lang } = useI18n();
  const tx = useWords();
  const isWide = useWideScreen();
  const hasColumns = useWideScreen(COLUMNS_BESIDE_FROM);
  const { api, goToSection } = useAudience();
  const [view, setView] = useStoredView('conversations');
  const [listBox, setListBox] = useState<HTMLElement | null>(null);
  const [typed, setTyped] = useState('');
  const [filter, setFilter] = useState<ConversationFilter>('all');
  const [ask, setAsk] = useState({
    search: '',
    page: 0,
    sort: { key: 'latest', direction: 'desc' as 'asc' | 'desc' },
  });
  useWhileShown(
    ({ later }) => {
      if (typed.trim() !== ask.search)
        later(SEARCH_AFTER_MS, () => setAsk({ ...ask, search: typed.trim(), page: 0 }));
    },
    [typed],
  );

  const read = useAudienceRead(JSON.stringify([filter, ask]), () => api.conversations(filter, ask));
  const { shown, isOld } = useLatestAnswer(read);
  const rows = shown?.rows ?? [];
  if (shown && !isOld && ask.page > lastPage(shown.count, PAGE_SIZE))
    setAsk({ ...ask, page: lastPage(shown.count, PAGE_SIZE) });

  // a conversation that opened by itself stays open when a new message moves another one to the top
  const { copyOf } = useScreen();
  const [begun] = useState(
    () =>
      copiesIn(
        (id) => copyOf('conversation', id),
        () => {},
      ).ids()[0],
  );
  const first = useRef('');
  first.current ||= (rows.find((one) => one.key === begun) ?? rows[0])?.key ?? '';
  const asked = query.get('conversation') ?? '';
  const key = asked || (isWide ? first.current : '');
  const { selected, error } = useSelected(key, rows);

  const open = (next: string, replace = false) =>
    goToSection('conversations', next ? { conversation: next } : {}, { replace });
  useHalfWrittenReply(begun === key ? '' : begun, asked, !!shown, (next) => open(next, true));
  const status = (one: WhatsAppConversation) => {
    const { label, tone } = conversationStatus(one, tx);
    return <ToneBadge tone={tone}>{label}</ToneBadge>;
  };
  const preview = (one: WhatsAppConversation) =>
    shortenText(
      lineOf(one.latest_text, say) ||
        one.template_name ||
        one.campaign_name ||
        tx('conversations.templateMessage'),
      92,
    );
  const source = (one: WhatsAppConversation) =>
    one.campaign_name || one.template_name || one.list_name || tx('option.campaign');
  const filterNames = {
    all: say('All'),
    replied: say('Replied'),
    outbound: say('No reply'),
    unsubscribed: tx('option.unsubscribed'),
    failed: tx('conversations.failed'),
  };

  const list = (
    <div className="aud-conversations" ref={setListBox}>
      <WideBox value={listBox}>
        <div className="web-toolbar">
          <SearchInput label={tx('placeholder.search')} value={typed} onChange={setTyped} />
          <select
            aria-label={say('Sort by')}
            value={`${ask.sort.key} ${ask.sort.direction}`}
            onChange={({ target }) => {
              const [by = '', direction] = target.value.split(' ');
              setAsk({ ...ask, page: 0, sort: { key: by, direction: direction === 'asc' ? 'asc' : 'desc' } });
            }}
          >
            <option value="latest desc">{say('Latest first')}</option>
            <option value="latest asc">{say('Oldest first')}</option>
            <option value="name asc">{say('Name')}</option>
            <option value="name desc">{say('Name, backwards')}</option>
            <option value="replies desc">{say('Most replies')}</option>
            <option value="replies asc">{say('Fewest replies')}</option>
          </select>
          <ViewToggle value={view} onChange={setView} />
          <RefreshButton onClick={() => read.reload()} />
        </div>
        <div className="ns-row" role="group" aria-label={say('Filter conversations')}>
          {FILTERS.map((one) => (
            <FilterChip
              key={one}
              active={one === filter}
              label={filterNames[one]}
              count={shown?.counts[one] ?? 0}
              onClick={() => {
                setFilter(one);
                setAsk({ ...ask, page: 0 });
              }}
            />
          ))}
        </div>
        {read.error !== undefined && !shown ? (
          <ErrorLine text={messageOf(read.error)} onRetry={() => read.reload()} />
        ) : !shown ? (
          <Placeholder />
        ) : (
          <div className={isOld ? 'aud-old' : undefined} aria-busy={isOld}>
            <Table
              label={tx('tabs.conversations')}
              view={view}
              columnsFrom={COLUMNS_FROM}
              rows={rows}
              rowKey={(one) => one.key}
              selected={key}
              sort={ask.sort}
              onSort={(sort) => setAsk({ ...ask, sort, page: 0 })}
              onOpen={(one) => open(one.key)}
              empty={
                ask.search || filter !== 'all'
                  ? tx('directory.noMatches')
                  : say(
                      'No conversations yet. They appear when customers write to one of your WhatsApp numbers.',
                    )
              }
              columns={[
                {
                  id: 'name',
                  label: say('Contact'),
                  sortable: true,
                  cell: ({ name }) => <UserText text={name} />,
                },
                {
                  id: 'message',
                  label: say('Last message'),
                  cell: (one) => (
                    <span className="muted" dir="auto">
                      {preview(one)}
                    </span>
                  ),
                },
                { id: 'source', label: say('Source'), cell: (one) => <UserText text={source(one)} /> },
                { id: 'state', label: tx('table.status'), cell: status },
                {
                  id: 'latest',
                  label: say('Time'),
                  sortable: true,
                  cell: ({ latest_at }) => formatMessageTime(latest_at, lang),
                },
              ]}
              narrowRow={{
                title: ({ name }) => <UserText text={name} />,
                sub: (one) => <span dir="auto">{preview(one)}</span>,
                trail: ({ latest_at }) => (
                  <span className="ns-faint">{formatMessageTime(latest_at, lang)}</span>
                ),
              }}
              card={(one) => (
                <button type="button" className="aud-list-card" onClick={() => open(one.key)}>
                  <ContactAvatar name={one.name} />
                  <span className="set-text">
                    <span className="aud-ends">
                      <strong dir="auto">{one.name}</strong>
                      <span className="ns-faint">{formatMessageTime(one.latest_at, lang)}</span>
                    </span>
                    <span className="ns-faint">
                      <Ltr text={one.phone || one.contact_email || tx('conversations.whatsapp')} />
                    </span>
                    <span className="muted" dir="auto">
                      {preview(one)}
                    </span>
                    <span className="aud-ends">
                      <span className="ns-faint" dir="auto">
                        {source(one)}
                      </span>
                      {status(one)}
                    </span>
                  </span>
                </button>
              )}
            />
          </div>
        )}
        <Pager
          page={ask.page}
          count={shown?.count ?? 0}
          disabled={isOld}
          setPage={(page) => setAsk({ ...ask, page })}
        />
      </WideBox>
    </div>
  );

  const thread = selected ? (
    <ConversationThread
      conversation={selected}
      onBack={isWide ? undefined : () => open('')}
      // names the conversation in the address, so that a search or refresh doesn't close a half-written reply
      onTyping={() => asked || open(selected.key, true)}
      onRefresh={() => void read.reload({ quiet: true })}
    />
  ) : (
    key && (
      <div className="empty">
        <p role={error ? 'alert' : 'status'}>{error || say('Loading conversation…')}</p>
        {!isWide && (
          <button type="button" onClick={() => open('')}>
            {say('Back to conversations')}
          </button>
        )}
      </div>
    )
  );
  if (!isWide) return asked ? thread : list;
  return (
    <div className={hasColumns && view === 'table' ? 'aud-inbox aud-with-columns' : 'aud-inbox'}>
      {list}
      {thread || (shown && <p className="empty">{tx('empty.selectConversation')}</p>)}
    </div>
  );
}

/** Once the list is there, opens the conversation `begun` with its half-written reply, unless the address names one. */
function useHalfWrittenReply(begun = '', asked: string, isListed: boolean, open: (key: string) => void) {
  const { api } = useAudience();
  const isSettled = useRef(false);
  const latest = useRef({ asked, open });
  useEffect(() => void (latest.current = { asked, open }));
  useEffect(() => {
    if (!isListed || isSettled.current) return;
    isSettled.current = true;
    if (!begun || asked) return;
    let isLeft = false;
    api.conversation(begun).then(
      (found) => found && !isLeft && !latest.current.asked && latest.current.open(begun),
      () => {}, // if the conversation can't be read, the list stays as it is
    );
    return () => void (isLeft = true);
  }, [isListed]);
}

/** The open conversation, from the list or read separately. It stays open while the list changes. */
function useSelected(key: string, rows: WhatsAppConversation[]) {
  const { say } = useI18n();
  const { api } = useAudience();
  const kept = useRef<WhatsAppConversation>(undefined);
  const listed = rows.find((one) => one.key === key);
  const isKnown = !key || !!listed || kept.current?.key === key;
  const read = useAudienceRead(isKnown ? '' : key, async () => {
    const found = isKnown ? undefined : await api.conversation(key);
    if (!isKnown && !found) throw new Error(say('This conversation isn’t there anymore.'));
    return found;
  });
  const selected = listed ?? (read.data?.key === key ? read.data : undefined);
  if (selected) kept.current = selected;
  const error = read.error === undefined ? '' : messageOf(read.error);
  return { selected: kept.current?.key === key ? kept.current : undefined, error };
}
