import { useState, type ReactNode } from 'react';
import { messageOf } from '../../../../shared/error-mark.ts';
import { asText } from '../../../screens/host/index.ts';
import { joined } from '../../../words/figures.ts';
import {
  BackButton,
  ErrorLine,
  Failure,
  formatCount,
  formatDateOrDash,
  HelpTip,
  Loaded,
  Ltr,
  Options,
  Pager,
  Placeholder,
  relativeAge,
  StatTile,
  statusLabel,
  statusTone,
  ToneBadge,
  useOneAction,
} from '../../kit/index.ts';
import { useI18n, useScreen } from '../../runtime/index.ts';
import { useAudience, useAudienceRead, useLatestAnswer } from '../audience.ts';
import { sourceWord, useWords } from '../words.ts';
import { nameOf, type AudienceContact } from '../records.ts';
import { platformErrorText } from '../requests.ts';
import {
  activityKinds,
  conversionWords,
  observationSources,
  outcomeWords,
  type ContactActivityEvent,
} from './contact-events.ts';

const EVENTS_A_PAGE = 30;
const METRICS = ['sent', 'delivered', 'read', 'opened', 'clicked', 'replies', 'failed'] as const;

interface Props {
  contactId: string;
  initialKind: string;
  onClose(): void;
}

export default function AudienceContactProfile({ contactId, initialKind, onClose }: Props) {
  const speech = useI18n();
  const { say, lang } = speech;
  const { api } = useAudience();
  const read = useAudienceRead(contactId, () => api.contact(contactId));
  const contact = read.data;
  const [isDetails, showDetails] = useState(false);
  const [{ kind, page }, setShown] = useState({ kind: initialKind, page: 0 });
  const title = (contact && nameOf(contact)) || say('Contact profile');
  const kinds = activityKinds(say);

  function showKind(next: string) {
    setShown({ kind: next, page: 0 });
    showDetails(false);
  }
  const metric = (key: string, label: string, value: ReactNode, count: number) => (
    <button
      key={key}
      type="button"
      className="aud-metric"
      aria-label={`${label}: ${count}`}
      aria-pressed={!isDetails && kind === key}
      onClick={() => showKind(key)}
    >
      <StatTile label={label} displayValue={value} />
    </button>
  );

  return (
    <section className="aud-profile" aria-label={title}>
      <header>
        <BackButton autoFocus onClick={onClose}>
          {say('Back')}
        </BackButton>
        <h2 dir="auto">{title}</h2>
      </header>
      <Loaded read={read}>
        {(one) => (
          <>
            <p className="ns-row">
              {one.email && <Ltr text={one.email} />}
              {one.phone && <Ltr text={one.phone} />}
              <ToneBadge tone={statusTone(one.status)}>{statusLabel(one.status, speech)}</ToneBadge>
            </p>
            <div className="aud-metrics">
              <button
                type="button"
                className="aud-metric"
                aria-pressed={!isDetails && kind === 'joined'}
                onClick={() => showKind('joined')}
              >
                <StatTile label={say('Added to audience')} displayValue={relativeAge(one.created_at, lang)} />
                <span className="ns-faint">{formatDateOrDash(one.created_at, lang)}</span>
              </button>
              {METRICS.map((key) =>
                metric(key, kinds[key]!, formatCount(one.counts[key], lang), one.counts[key]),
              )}
              {metric('lists', kinds.lists!, formatCount(one.lists_count, lang), one.lists_count)}
            </div>
            <div className="web-toolbar">
              <nav className="segmented" aria-label={say('Contact profile')}>
                {[say('Activity & history'), say('Details')].map((label, at) => (
                  <button
                    key={label}
                    type="button"
                    aria-pressed={isDetails === !!at}
                    aria-current={isDetails === !!at ? 'page' : undefined}
                    onClick={() => showDetails(!!at)}
                  >
                    {label}
                  </button>
                ))}
              </nav>
              <ExportReport contactId={contactId} />
            </div>
            {isDetails ? (
              <ContactDetails contact={one} />
            ) : (
              <ContactHistory
                contactId={contactId}
                kind={kind}
                page={page}
                onKind={showKind}
                onPage={(next) => setShown({ kind, page: next })}
              />
            )}
          </>
        )}
      </Loaded>
    </section>
  );
}

function ExportReport({ contactId }: { contactId: string }) {
  const { say, lang } = useI18n();
  const { saveFile } = useScreen();
  const { api } = useAudience();
  const tx = useWords();
  const { busy, error, run } = useOneAction((failure) => messageOf(failure) || tx('error.actionFailed'));

  const save = (format: string) =>
    run(async () => {
      const answer = await api.exportContactActivity(contactId, format, lang);
      if (!answer.ok)
        throw new Error(platformErrorText(await answer.json().catch(() => ({})), tx('error.actionFailed')));
      await saveFile(`contact-activity.${format}`, await answer.blob());
    });
  return (
    <div className="web-end ns-row" role="group" aria-label={say('Export contact report')}>
      <span className="muted" role="status">
        {busy ? say('Preparing report…') : say('Export report')}
      </span>
      {[
        ['pdf', 'PDF'],
        ['html', 'HTML'],
        ['xlsx', 'Excel'],
      ].map(([format = '', name]) => (
        <button key={format} type="button" disabled={busy} onClick={() => save(format)}>
          {name}
        </button>
      ))}
      <Failure>{error}</Failure>
    </div>
  );
}

function ContactDetails({ contact }: { contact: AudienceContact }) {
  const speech = useI18n();
  const { say, lang } = speech;
  const tx = useWords();
  const time = (value: string) => formatDateOrDash(value, lang, { time: true });
  const rows: [string, string | object][] = [
    [tx('table.name'), contact.full_name || contact.first_name],
    [tx('table.email'), contact.email],
    [tx('table.whatsapp'), contact.phone],
    [tx('table.status'), statusLabel(contact.status, speech)],
    [say('Created'), time(contact.created_at)],
    [tx('table.updated'), time(contact.updated_at)],
    [say('Source'), sourceWord(contact.source_type, say) ?? contact.source_type],
    [say('Language'), contact.locale],
    [say('Lists'), contact.list_names.join(', ')],
    [say('Tags & custom fields'), contact.fields],
    [say('Messaging consent'), contact.consent],
  ];
  return (
    <div className="web-details">
      <dl>
        {rows.map(([label, value]) => (
          <div key={label}>
            <dt>{label}</dt>
            <dd dir="auto">
              {typeof value === 'object' && Object.keys(value).length ? (
                <pre className="ns-code">{JSON.stringify(value, null, 2)}</pre>
              ) : (
                asText(value) || '—'
              )}
            </dd>
          </div>
        ))}
      </dl>
    </div>
  );
}

interface HistoryProps {
  contactId: string;
  kind: string;
  page: number;
  onKind(kind: string): void;
  onPage(page: number): void;
}

function ContactHistory({ contactId, kind, page, onKind, onPage }: HistoryProps) {
  const { say, lang } = useI18n();
  const tx = useWords();
  const { api } = useAudience();
  const history = useAudienceRead(`${contactId} ${kind} ${page}`, () =>
    api.contactHistory(contactId, kind, page, EVENTS_A_PAGE),
  );
  const { shown, isOld } = useLatestAnswer(history);
  return (
    <>
      <div className="web-toolbar">
        <select
          aria-label={say('Activity type')}
          value={kind}
          onChange={({ target }) => onKind(target.value)}
        >
          <Options of={Object.entries(activityKinds(say))} />
        </select>
        <span className="muted" role="status">
          {shown && !isOld ? say('{0} records', [formatCount(shown.count, lang)]) : tx('status.loading')}
        </span>
        <HelpTip label={say('About activity data')}>
          {say(
            'Recorded audience activity. Sent means provider acceptance; Delivered means confirmed delivery. Queued messages are not counted as sent. Changes without a recorded event do not appear here.',
          )}
        </HelpTip>
      </div>
      {history.error !== undefined && !shown ? (
        <ErrorLine text={messageOf(history.error)} onRetry={() => history.reload()} />
      ) : !shown ? (
        <Placeholder />
      ) : shown.events.length ? (
        <ol className={isOld ? 'aud-timeline aud-old' : 'aud-timeline'}>
          {shown.events.map((event) => (
            <TimelineEntry key={event.id} event={event} />
          ))}
        </ol>
      ) : (
        <p className="empty">{say('No recorded activity of this type.')}</p>
      )}
      <Pager page={page} size={EVENTS_A_PAGE} count={shown?.count ?? 0} disabled={isOld} setPage={onPage} />
    </>
  );
}

function TimelineEntry({ event }: { event: ContactActivityEvent }) {
  const speech = useI18n();
  const { say, lang } = speech;
  const { goToSection } = useAudience();
  const { kind, status, delivery_status, channel, url, ip_address } = event;
  const kinds: Record<string, string> = {
    ...activityKinds(say),
    delivery: say('Sending & delivery updates'),
  };
  const body =
    kind === 'workflows' && event.body
      ? (outcomeWords(say)[event.body] ?? say('Workflow activity recorded'))
      : event.body;
  const statusWord =
    kind === 'replies'
      ? ''
      : kind === 'conversions'
        ? conversionWords(say)[status]
        : status && statusLabel(status, speech);
  const channelWord =
    channel && (channel === 'email' ? say('Email') : channel === 'sms' ? say('SMS') : say('WhatsApp'));
  return (
    <li>
      <p className="ns-row">
        <strong>{kinds[kind] ?? kind}</strong>
        <span className="ns-faint" data-row-name="">
          {formatDateOrDash(event.occurred_at, lang, { time: true })}
        </span>
      </p>
      {event.title && (
        <p dir="auto">
          {event.campaign_id ? (
            <button
              type="button"
              className="web-link"
              onClick={() => goToSection('campaigns', { campaign: event.campaign_id })}
            >
              {event.title}
            </button>
          ) : (
            <strong>{event.title}</strong>
          )}
        </p>
      )}
      {body && <p dir="auto">{body}</p>}
      {event.content_source === 'current_campaign_definition_not_original' && (
        <p className="ns-faint">
          {say('Current campaign content; no original sent-message snapshot was recorded.')}
        </p>
      )}
      <p className="ns-faint">
        {joined(
          channelWord,
          statusWord,
          delivery_status !== status && !!delivery_status && statusLabel(delivery_status, speech),
        )}
      </p>
      {event.error && (
        <p className="failure" dir="auto">
          {event.error}
        </p>
      )}
      {(url || ip_address || event.isObserved) && (
        <details>
          <summary>{say('Observation details')}</summary>
          {url && (
            <p>
              <Ltr text={url} />
            </p>
          )}
          {ip_address && <p>{say('IP: {0}', [ip_address])}</p>}
          <p className="ns-faint">
            {say(
              'An observed event does not prove that a specific person read the message. The address may belong to a proxy or scanner.',
            )}
          </p>
          <dl>
            <dt>{say('Source')}</dt>
            <dd>
              {observationSources(say)[event.observedBy] ??
                say('Historical record — address source not verified')}
            </dd>
            <dt>{say('User agent')}</dt>
            <dd>
              <Ltr text={event.user_agent || '—'} />
            </dd>
          </dl>
        </details>
      )}
    </li>
  );
}
