import { memo } from 'react';
import { Ltr, UserText } from '../../kit/index.ts';
import { useI18n } from '../../runtime/index.ts';
import { callLabels } from './labels.ts';
import { otherParty, type LiveCallSummary } from './records.ts';

interface Props {
  /** Null until it has loaded. */
  answer: { calls: LiveCallSummary[]; hasMore: boolean } | null;
  chosen: string;
  onChoose(callId: string): void;
}

export const CallList = memo(function CallList({ answer, chosen, onChoose }: Props) {
  const { say } = useI18n();
  return (
    <section className="lc-list" aria-label={say('All agents in this business')}>
      <h3>{say('All agents in this business')}</h3>
      {answer && !answer.calls.length && (
        <p className="muted">{say('Phone calls appear here as soon as dialing starts.')}</p>
      )}
      {answer?.calls.map((call) => (
        <CallRow key={call.call_id} call={call} isChosen={call.call_id === chosen} onChoose={onChoose} />
      ))}
      {answer?.hasMore && (
        <p className="ns-faint">
          {say('Showing 100 calls, active first. More calls are available in Activity.')}
        </p>
      )}
    </section>
  );
});

interface RowProps {
  call: LiveCallSummary;
  isChosen: boolean;
  onChoose(callId: string): void;
}

const CallRow = memo(function CallRow({ call, isChosen, onChoose }: RowProps) {
  const { say } = useI18n();
  const status = call.status_pending
    ? say('Final status pending')
    : (callLabels(say)[call.status] ?? call.status);
  return (
    <button
      type="button"
      className="ghost lc-call"
      aria-pressed={isChosen}
      onClick={() => onChoose(call.call_id)}
    >
      <span className="lc-name">
        <UserText text={call.profile_name} />
        {call.active && <span className="lc-live" role="img" aria-label={say('In progress now')} />}
      </span>
      <Ltr text={otherParty(call)} />
      <small className="muted">{call.test ? say('Test · {0}', [status]) : status}</small>
    </button>
  );
});
