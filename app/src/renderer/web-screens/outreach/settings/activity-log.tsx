import { useState } from 'react';
import { messageOf } from '../../../../shared/error-mark.ts';
import {
  ErrorLine,
  Failure,
  formatPlatformTime,
  Icon,
  Ltr,
  Options,
  Placeholder,
  Table,
  Tick,
} from '../../kit/index.ts';
import { useI18n, useRead } from '../../runtime/index.ts';
import { useAudience } from '../audience.ts';
import { usePages } from '../use-pages.ts';
import type { ActivityAttempt, AREAS } from './activity-records.ts';

/** The platform's log of attempts to change or send something, so that the owner can check before trying again. */
export default function AudienceActivityLog() {
  const { say, lang } = useI18n();
  const { api } = useAudience();
  const [filter, setFilter] = useState({ status: '', source: '', isForAll: false });
  const { status, source, isForAll } = filter;
  const admin = useRead('admin', () => api.isAdministrator().catch(() => false));
  const { read, rows, hasMore, loadMore, isLoadingMore, moreError } = usePages(
    JSON.stringify(filter),
    (_offset, before) => api.activity(isForAll, status, source, before),
  );

  const outcomes: Record<string, string> = {
    started: say('No completion receipt'),
    succeeded: say('Request succeeded'),
    failed: say('Failed'),
    rejected: say('Rejected'),
    cancelled: say('Canceled'),
    accepted: say('Accepted for processing'),
    client_reported: say('Browser report'),
  };
  const sources: Record<string, string> = {
    http: say('UI / API'),
    mcp: say('MCP'),
    agent: say('Agent'),
    browser: say('Browser'),
  };
  const areas: Record<(typeof AREAS)[number], string> = {
    email_queue: say('Email queue'),
    campaigns: say('Campaigns'),
    deliveries: say('Deliveries'),
    flows: say('Flows'),
    external_events: say('External events'),
  };
  const time = (ms: number) => formatPlatformTime(new Date(ms).toISOString(), lang, { seconds: true });
  const { diagnostics } = read.data ?? {};

  const narrow = (change: Partial<typeof filter>) => setFilter({ ...filter, ...change });
  const choice = (label: string, all: string, words: Record<string, string>, value: string, name: string) => (
    <select aria-label={label} value={value} onChange={({ target }) => narrow({ [name]: target.value })}>
      <option value="">{all}</option>
      <Options of={Object.entries(words)} />
    </select>
  );

  return (
    <>
      <div className="web-toolbar">
        {choice(say('Outcome'), say('All outcomes'), outcomes, status, 'status')}
        {choice(say('Source'), say('All sources'), sources, source, 'source')}
        {admin.data && (
          <Tick
            label={say('All accounts · administrator')}
            checked={isForAll}
            onChange={(isForAll) => narrow({ isForAll })}
          />
        )}
        <button type="button" className="ghost" onClick={() => read.reload({ quiet: true })}>
          <Icon name="refresh" />
          {say('Refresh')}
        </button>
      </div>
      <p className="ns-faint">
        {say(
          'A successful request is not delivery confirmation. A browser report is not proof of server failure. An unfinished attempt may still be running; check before retrying.',
        )}
      </p>
      {read.error !== undefined && (
        <ErrorLine text={messageOf(read.error)} onRetry={() => read.reload({ quiet: !!read.data })} />
      )}
      {diagnostics && (
        <div role="group" aria-label={say('Failures in the last 24 hours')} className="aud-diagnostics">
          <h2>{say('Failures in the last 24 hours')}</h2>
          {diagnostics.areas.map(({ area, count, items }) => (
            <details key={area}>
              <summary>{`${areas[area]}: ${count ?? '—'}`}</summary>
              {items.map((item) => (
                <p key={item.id}>
                  <code>{item.id}</code>
                  {` · ${outcomes[item.status] ?? item.status} · ${formatPlatformTime(item.updated_at, lang)}`}
                </p>
              ))}
            </details>
          ))}
          <details>
            <summary>{`${say('MCP failures (including permissions)')}: ${diagnostics.mcp.count ?? '—'}`}</summary>
            {diagnostics.mcp.items.map((item) => (
              <p key={item.id}>
                <code>{item.id}</code>
                {` · ${item.tool_name} · ${time(item.at)}`}
              </p>
            ))}
          </details>
        </div>
      )}
      {!read.data && read.error === undefined && <Placeholder label={say('Loading activity…')} />}
      {read.data && (
        <Table
          label={say('Activity & issues')}
          rows={rows}
          empty={say('No attempts found for these filters.')}
          columns={[
            { id: 'time', label: say('Time'), cell: ({ startedAt }) => time(startedAt) },
            { id: 'operation', label: say('Operation'), cell: ({ operation }) => <code>{operation}</code> },
            { id: 'source', label: say('Source'), cell: (one) => sources[one.source] ?? one.source },
            { id: 'outcome', label: say('Outcome'), cell: (one) => outcomes[one.status] ?? one.status },
            {
              id: 'duration',
              label: say('Duration'),
              num: true,
              cell: ({ duration }) => (duration === undefined ? '—' : <Ltr text={`${duration} ms`} />),
            },
            {
              id: 'details',
              label: say('Details'),
              cell: (one) => <AttemptDetails attempt={one} isForAll={isForAll} />,
            },
          ]}
          narrowRow={{
            title: ({ operation }) => <code>{operation}</code>,
            sub: (one) => (
              <>
                {[
                  outcomes[one.status] ?? one.status,
                  sources[one.source] ?? one.source,
                  time(one.startedAt),
                ].join(' · ')}
                <AttemptDetails attempt={one} isForAll={isForAll} />
              </>
            ),
          }}
        />
      )}
      <Failure>{moreError !== undefined && messageOf(moreError)}</Failure>
      {hasMore && (
        <button type="button" disabled={isLoadingMore} onClick={loadMore}>
          {say('Load more')}
        </button>
      )}
    </>
  );
}

function AttemptDetails({ attempt, isForAll }: { attempt: ActivityAttempt; isForAll: boolean }) {
  const { say } = useI18n();
  const error = [attempt.error_type || '—', attempt.cause_type].filter(Boolean).join(' / ');
  const facts: [string, string][] = [
    [say('Attempt ID'), attempt.id],
    ...(isForAll ? [[say('Account'), attempt.owner_id || '—'] as [string, string]] : []),
    [say('HTTP'), attempt.http_status || '—'],
    [say('Error type'), error],
    [say('Browser request ID'), attempt.client_request_id || '—'],
    ...attempt.references.map(([name, id]): [string, string] => [name, id]),
  ];
  return (
    <details>
      <summary>{say('Details')}</summary>
      <dl className="aud-facts">
        {facts.map(([name, value]) => (
          <div key={name}>
            <dt>{name}</dt>
            <dd>
              <code>{value}</code>
            </dd>
          </div>
        ))}
      </dl>
    </details>
  );
}
