import { useLayoutEffect, useMemo, useRef, useState } from 'react';
import { searchable } from '../../../words/searchable.ts';
import {
  formatCount,
  formatPlatformTime,
  SearchInput,
  Segments,
  StatTile,
  useRowsOnScroll,
  UserText,
} from '../../kit/index.ts';
import { useI18n } from '../../runtime/index.ts';
import { ConversationReview } from './conversation-review.tsx';
import type { ActivityViewProps } from '../panel-props.ts';
import { readActivity, readRun, type FlowActivity, type FlowRequest, type Source } from './records.ts';
import { REQUEST_STATUSES, statusWords } from './statuses.ts';

/** What an agent's conversations led to: figures, the callers' requests, and the conversations themselves. */
export default function ActivityView(props: ActivityViewProps) {
  const { onStatus, onClose, backLabel } = props;
  const { say } = useI18n();
  const data = useMemo(() => readActivity(props.data), [props.data]);
  const run = useMemo(() => (props.run ? readRun(props.run) : undefined), [props.run]);
  const [source, setSource] = useState<Source>('phone');
  const opener = useRef<HTMLElement>(undefined);
  const isReviewing = !!run;
  useLayoutEffect(() => {
    if (!isReviewing) opener.current?.focus();
  }, [isReviewing]);
  function onInspect(runId: string) {
    opener.current = document.activeElement as HTMLElement;
    props.onInspect?.(runId);
  }

  const figures = data.metrics[source];
  return (
    <>
      {run && (
        <ConversationReview run={run} backLabel={backLabel ?? say('Back to activity')} onClose={onClose} />
      )}
      <div className="voice-page" hidden={isReviewing}>
        <header className="voice-heading">
          <div>
            <p className="ns-faint">{say('From conversation to outcome')}</p>
            <h2>{say('Every conversation. A clear outcome.')}</h2>
            <p className="muted">
              {say(
                'Metrics cover up to this agent’s 100 most recent conversations. An ended call does not prove a request was saved.',
              )}
            </p>
          </div>
          <Segments
            label={say('Source')}
            names={{ phone: say('Phone calls'), simulation: say('Simulations') }}
            value={source}
            onChange={setSource}
          />
        </header>
        <div className="voice-figures">
          <StatTile label={say('Conversations')} value={figures.conversations} />
          <StatTile label={say('With a saved request')} value={figures.saved} />
          <StatTile label={say('Ended without request')} value={figures.ended_without_request} />
          <StatTile label={say('Flow unfinished')} value={figures.unfinished} />
        </div>
        <Requests
          requests={data.requests.filter(({ simulated }) => simulated === (source === 'simulation'))}
          onInspect={onInspect}
          onStatus={onStatus}
        />
        <Conversations runs={data.runs.filter(({ mode }) => mode === source)} onInspect={onInspect} />
      </div>
    </>
  );
}

interface RequestsProps extends Pick<ActivityViewProps, 'onInspect' | 'onStatus'> {
  requests: FlowRequest[];
}

function Requests({ requests, onInspect, onStatus }: RequestsProps) {
  const speech = useI18n();
  const { say, lang } = speech;
  const [typed, setTyped] = useState('');
  const [status, setStatus] = useState('');
  const words = statusWords(speech);
  const wanted = searchable(typed.trim());
  const shown = requests.filter(
    (request) =>
      (!status || request.status === status) &&
      searchable(Object.values(request.facts).join(' ')).includes(wanted),
  );
  const { rows, list } = useRowsOnScroll(shown, `${status} ${wanted}`);
  const options = REQUEST_STATUSES.map((one) => (
    <option key={one} value={one}>
      {words[one]}
    </option>
  ));
  return (
    <section className="ns-stack">
      <header className="voice-heading">
        <h3>{say('Request inbox')}</h3>
        <div className="web-toolbar">
          <SearchInput
            label={say('Search requests')}
            placeholder={say('Search name or detail…')}
            value={typed}
            onChange={setTyped}
          />
          <select
            aria-label={say('Filter by status')}
            value={status}
            onChange={({ target }) => setStatus(target.value)}
          >
            <option value="">{say('All statuses')}</option>
            {options}
          </select>
        </div>
      </header>
      {shown.length ? (
        <ul ref={list} className="web-rows voice-requests">
          {rows.map((request) => (
            <li key={request.id}>
              <div className="set-text">
                <RequestTitle request={request} />
                <p className="panel-row-line">{formatPlatformTime(request.created_at, lang)}</p>
                {request.facts.request && (
                  <p>
                    <UserText text={request.facts.request} />
                  </p>
                )}
                <details>
                  <summary>{say('All details')}</summary>
                  <ul>
                    {Object.entries(request.facts).map(([key, fact]) => (
                      <li key={key}>
                        <UserText text={fact} />
                      </li>
                    ))}
                  </ul>
                </details>
              </div>
              <div className="ns-row">
                <select
                  aria-label={say('Request status')}
                  value={request.status}
                  onChange={({ target }) => onStatus?.(request, target.value)}
                >
                  {options}
                </select>
                <button type="button" onClick={() => onInspect?.(request.run_id)}>
                  {say('View conversation')}
                </button>
              </div>
            </li>
          ))}
        </ul>
      ) : (
        <div className="empty">
          <strong>{say('No requests in this view')}</strong>
          <p>{say('Requests appear here after a confirmed save in a conversation.')}</p>
        </div>
      )}
    </section>
  );
}

function RequestTitle({ request: { facts, kind } }: { request: FlowRequest }) {
  const { say } = useI18n();
  return (
    <h4 data-row-name="">
      {facts.name ? (
        <UserText text={facts.name} />
      ) : kind === 'request_callback' ? (
        say('Callback request')
      ) : (
        say('New request')
      )}
    </h4>
  );
}

function Conversations({
  runs,
  onInspect,
}: { runs: FlowActivity['runs'] } & Pick<ActivityViewProps, 'onInspect'>) {
  const { say, lang } = useI18n();
  const { rows, list } = useRowsOnScroll(runs);
  const outcomes: Record<string, string> = {
    saved: say('Request saved'),
    ended_without_request: say('Ended without request'),
  };
  return (
    <section className="ns-stack">
      <h3>{say('Conversation log')}</h3>
      {runs.length ? (
        <ul ref={list} className="web-rows" aria-label={say('Conversation log')}>
          {rows.map((run) => (
            <li key={run.id}>
              <button type="button" className="web-row" onClick={() => onInspect?.(run.id)}>
                <span className="set-text">
                  <span className="web-row-title">{formatPlatformTime(run.created_at, lang)}</span>
                  <span className="panel-row-line">
                    {run.turns === 1 ? say('1 turn') : say('{0} turns', [formatCount(run.turns, lang)])}
                  </span>
                </span>
                <span className="muted">{outcomes[run.outcome] ?? say('Flow unfinished')}</span>
              </button>
            </li>
          ))}
        </ul>
      ) : (
        <p className="empty">{say('No conversations yet.')}</p>
      )}
    </section>
  );
}
