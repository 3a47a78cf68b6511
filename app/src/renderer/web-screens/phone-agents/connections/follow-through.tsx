import { route } from '../../../../shared/platform-path.ts';
import { Link } from 'react-router';
import { formatPlatformTime, Ltr, UserText, RefreshButton, useRowsOnScroll } from '../../kit/index.ts';
import { formatCount, formatMessageTime } from '../../kit/times.ts';
import { useI18n } from '../../runtime/index.ts';
import type { BusinessConnectionsProps } from '../panel-props.ts';
import { phoneErrorText } from '../errors.ts';
import { PanelSection } from '../panel-section.tsx';
import {
  executionState,
  handoffStatus,
  openingDelivery,
  receiptLabel,
  resultKind,
  skipReason,
} from './labels.ts';
import type { FollowThroughActivity, HandoffEvent, HandoffOutcome, HandoffResult } from './records.ts';
import type { Connections } from './requests.ts';

interface FollowThroughProps extends Pick<BusinessConnectionsProps, 'busy' | 'task' | 'stop'> {
  api: Connections;
  activity: FollowThroughActivity | undefined;
  onActivity(activity: FollowThroughActivity): void;
  onReload(): void;
}

/** What was started after the calls of a published agent, such as journeys and agents' tasks. */
export function FollowThrough(props: FollowThroughProps) {
  const { api, activity, onActivity, onReload, busy, task, stop } = props;
  const { say, lang } = useI18n();
  const { checked_at, source, events = [] } = activity ?? {};
  const { rows, list } = useRowsOnScroll(events);
  const isPaused = source?.status === 'paused';
  const change = (write: () => Promise<unknown>, act = task) =>
    act(async () => {
      try {
        await write();
      } catch (failure) {
        await api.activity().then(onActivity, () => {}); // a failed request may still have made the change
        throw failure;
      }
      onActivity(await api.activity());
    });

  return (
    <PanelSection
      title={say('What happened after the call')}
      text={say('Updates from your journeys and assigned agents.')}
      tools={<RefreshButton disabled={busy} onClick={onReload} />}
    >
      {checked_at && (
        <p className="ns-faint">{say('Last checked: {0}', [formatMessageTime(checked_at, lang)])}</p>
      )}
      {source ? (
        <div className="ns-row">
          <span>{handoffStatus(say, source.status)}</span>
          <button
            type="button"
            disabled={busy && isPaused}
            onClick={() =>
              isPaused
                ? change(() => api.setStatus(source.revision, 'active'))
                : change(() => api.setStatus(source.revision, 'paused'), stop)
            }
          >
            {isPaused ? say('Resume follow-through') : say('Pause follow-through')}
          </button>
        </div>
      ) : (
        <p>{say('Connections have not been published yet.')}</p>
      )}
      <p className="ns-faint">
        {say('Pausing stops further handoffs. Work already handed off continues in its own engine.')}
      </p>
      <ul ref={list} className="voice-events">
        {rows.map((event) => (
          <li key={event.id}>
            <Event {...{ event, busy }} onRetry={() => change(() => api.retryHandoff(event.id))} />
          </li>
        ))}
      </ul>
      {activity && !events.length && (
        <p className="empty">{say('No handoffs from real calls yet. Start with a dry run.')}</p>
      )}
    </PanelSection>
  );
}

function Event({ event, busy, onRetry }: { event: HandoffEvent; busy: boolean; onRetry(): void }) {
  const { say, lang } = useI18n();
  const canRetry = event.status === 'failed' || event.status === 'retry';
  return (
    <>
      <p className="panel-row-title" data-row-name="">
        {handoffStatus(say, event.status)} <time>{formatPlatformTime(event.created_at, lang)}</time>
      </p>
      {event.results
        .filter(({ key }) => !key.startsWith('_'))
        .map((result) => (
          <div key={result.key}>
            <p>
              {resultKind(say, result.key)} — {resultText(say, result)}
            </p>
            {result.outcome && <Outcome outcome={result.outcome} />}
          </div>
        ))}
      {event.error && (
        <p className="failure">
          {event.error === 'contact_identity_conflict'
            ? phoneErrorText(new Error(event.error), say)
            : say(
                'Follow-through stopped. Check that selected resources and permissions are still available.',
              )}
        </p>
      )}
      <details>
        <summary>{say('Handoff receipts')}</summary>
        <dl>
          <Receipt label={say('Handoff reference')} id={event.id} />
          {event.results.flatMap(({ key, receipts }) =>
            receipts.map(([kind, id]) => (
              <Receipt key={`${key} ${kind}`} label={receiptLabel(say, kind)} id={id} />
            )),
          )}
        </dl>
      </details>
      {canRetry && (
        <button type="button" disabled={busy} onClick={onRetry}>
          {say('Retry the unfinished step')}
        </button>
      )}
    </>
  );
}

const Receipt = ({ label, id }: { label: string; id: string }) => (
  <div>
    <dt>{label}</dt>
    <dd>
      <Ltr text={id} />
    </dd>
  </div>
);

function resultText(say: ReturnType<typeof useI18n>['say'], { skipped, reason, isQueued }: HandoffResult) {
  if (skipped) return skipReason(say, reason);
  return isQueued ? say('Handed off to execution queue') : say('Saved');
}

/** How far the journey or the agent's task has come since it was started after a call. */
function Outcome({ outcome }: { outcome: HandoffOutcome }) {
  const speech = useI18n();
  const { say, lang } = speech;
  if (!outcome.available)
    return (
      <p className="ns-faint">
        {say('The execution state is unavailable. The original handoff receipt is retained.')}
      </p>
    );
  const { run_state, last_status } = outcome;
  const state = (name: string) => executionState(say, name);
  if (outcome.isTask)
    return (
      <div className="voice-outcome">
        <p>
          <UserText text={outcome.name} />
        </p>
        <p>{say('Task state: {0}', [state(outcome.state)])}</p>
        {run_state && <p>{say('Latest run: {0}', [state(run_state)])}</p>}
        {last_status && last_status !== run_state && (
          <p>{say('Latest task update: {0}', [state(last_status)])}</p>
        )}
        <Link to={route`/agents?tab=team&agent=${outcome.agent_id}`}>{say('Open agent to continue')}</Link>
      </div>
    );
  const counted = (label: string, count: number) => (
    <p key={label}>
      {label} · {formatCount(count, lang)}
    </p>
  );
  return (
    <div className="voice-outcome">
      <p>{say('Journey state')}</p>
      {outcome.states.map(([name, count]) => counted(state(name), count))}
      {outcome.entry_delivery.length > 0 && (
        <>
          <p>{say('Opening message')}</p>
          {outcome.entry_delivery.map(([status, count]) => counted(openingDelivery(speech, status), count))}
        </>
      )}
    </div>
  );
}
