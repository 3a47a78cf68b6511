import {
  FilterChip,
  formatCount,
  formatDateOrDash,
  formatPlatformTime,
  UserText,
  Pager,
  SearchForm,
  ToneBadge,
  toneOf,
  useSteadyRows,
} from '../../kit/index.ts';
import { useI18n } from '../../runtime/index.ts';
import { LEAD_STAGES, statusWord, statusWords } from '../activity/statuses.ts';
import { leadTitle } from './lead-title.ts';
import type { LeadList as Leads, Queue, VoiceLead } from './records.ts';
import { LEADS_ON_A_PAGE, type LeadFilters } from './requests.ts';

interface Props {
  list: Leads;
  filters: LeadFilters;
  /** The time zone that decides what is due "today". */
  tz: string;
  busy: boolean;
  isLoading: boolean;
  isWholeBusiness: boolean;
  /** Changes the filters. The list starts again at its first page, unless `change` names another. */
  onNarrow(change: Partial<LeadFilters>): void;
  onSearch(query: string): void;
  onExport(): unknown;
  onOpen(id: string): unknown;
}

/** The leads, which the owner can narrow by the date of the next follow-up and by stage. */
export function LeadList(props: Props) {
  const { list, filters, tz, busy, isLoading, isWholeBusiness, onNarrow, onSearch, onExport, onOpen } = props;
  const speech = useI18n();
  const { say, lang } = speech;
  const stages = statusWords(speech);
  const queues: [Queue, string][] = [
    ['all', say('All leads')],
    ['overdue', say('Overdue')],
    ['today', say('Due today')],
    ['unplanned', say('Unscheduled')],
    ['open', say('Open leads')],
  ];
  const { rows, gone, listProps } = useSteadyRows(list.leads, ({ id }) => id);
  const page = Math.floor(filters.offset / LEADS_ON_A_PAGE);
  const chooseQueue = (queue: Queue) =>
    onNarrow({ queue, status: '', ...((queue === 'overdue' || queue === 'today') && { sort: 'due' }) });
  const turnTo = (next: number) =>
    onNarrow({
      offset:
        next > page ? (list.next_offset ?? filters.offset) : Math.max(0, filters.offset - LEADS_ON_A_PAGE),
    });

  return (
    <>
      <fieldset className="voice-calm" disabled={busy}>
        <div className="web-counters voice-queues" role="group" aria-label={say('Follow-up queues')}>
          {queues.map(([queue, name]) => (
            <button
              key={queue}
              type="button"
              aria-pressed={queue === filters.queue}
              onClick={() => chooseQueue(queue)}
            >
              <strong>
                {list.summary[queue] === undefined ? '—' : formatCount(list.summary[queue], lang)}
              </strong>
              <span>{name}</span>
            </button>
          ))}
        </div>
        <p className="ns-faint">
          {say('Dates in')} <bdi>{tz.replaceAll('_', ' ')}</bdi>
          {' · '}
          {say(
            'Due today includes earlier deadlines today. Scheduling does not send messages automatically.',
          )}
        </p>
        <div className="ns-row" role="group" aria-label={say('Lead pipeline')}>
          {LEAD_STAGES.map((stage) => (
            <FilterChip
              key={stage}
              label={stages[stage]}
              count={list.stages[stage] ?? 0}
              active={stage === filters.status}
              onClick={() => onNarrow({ status: stage === filters.status ? '' : stage })}
            />
          ))}
        </div>
      </fieldset>
      <div className="web-toolbar">
        <SearchForm
          label={say('Search leads')}
          placeholder={say('Name, phone or conversation detail…')}
          first={filters.query}
          onSearch={onSearch}
        />
        <fieldset className="voice-calm ns-row web-end" disabled={busy}>
          <select
            aria-label={say('Lead ordering')}
            value={filters.sort}
            onChange={({ target }) => onNarrow({ sort: target.value as LeadFilters['sort'] })}
          >
            <option value="newest">{say('Newest first')}</option>
            <option value="oldest">{say('Oldest first')}</option>
            <option value="due">{say('Earliest deadline')}</option>
          </select>
          <button type="button" disabled={!list.total} onClick={onExport}>
            {say('Export')}
          </button>
        </fieldset>
      </div>
      <section className="voice-leads" aria-busy={isLoading}>
        <div className="ns-row muted">
          <span role="status">
            {isLoading
              ? say('Loading…')
              : list.total === 1
                ? say('1 matching lead')
                : say('{0} matching leads', [formatCount(list.total, lang)])}
            {filters.status && ` · ${statusWord(speech, filters.status)}`}
          </span>
          {filters.status && (
            <button type="button" className="ghost tiny-btn" onClick={() => onNarrow({ status: '' })}>
              {say('All stages')}
            </button>
          )}
        </div>
        {list.leads.length ? (
          <ul className="web-rows" aria-label={say('Leads')} {...listProps}>
            {rows.map((lead) => (
              <li key={lead.id} inert={gone.has(lead.id)}>
                <button type="button" className="web-row" onClick={() => onOpen(lead.id)}>
                  <LeadRow lead={lead} withAgent={isWholeBusiness} />
                </button>
              </li>
            ))}
          </ul>
        ) : (
          !isLoading && (
            <div className="empty">
              <strong>{say('Nothing in this view')}</strong>
              <p>
                {say('Leads are saved after caller confirmation. Adjust filters or inspect simulations.')}
              </p>
            </div>
          )
        )}
        <Pager page={page} setPage={turnTo} count={list.total} size={LEADS_ON_A_PAGE} disabled={busy} />
      </section>
    </>
  );
}

function LeadRow({ lead, withAgent }: { lead: VoiceLead; withAgent: boolean }) {
  const speech = useI18n();
  const { say, lang } = speech;
  const { facts, next_step, status, profile_name, due_at, created_at } = lead;
  return (
    <>
      <span className="set-text">
        <span className="web-row-title">
          <UserText text={leadTitle(facts) || say('New enquiry')} />
        </span>
        <span className="panel-row-line">
          <UserText text={facts.request || Object.values(facts).slice(0, 2).join(' · ')} />
        </span>
        {next_step && <UserText text={next_step} />}
      </span>
      <span className="voice-lead-end">
        <ToneBadge tone={toneOf('lead', status)}>{statusWord(speech, status)}</ToneBadge>
        {withAgent && <UserText text={profile_name} />}
        <span>
          {due_at
            ? `${say('Due')} · ${formatPlatformTime(due_at, lang)}`
            : formatDateOrDash(created_at, lang)}
        </span>
      </span>
    </>
  );
}
