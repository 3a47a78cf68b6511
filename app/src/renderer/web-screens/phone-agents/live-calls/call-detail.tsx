import { memo, useState } from 'react';
import { Ltr, UserText, ToneBadge } from '../../kit/index.ts';
import { useI18n } from '../../runtime/index.ts';
import { FlowCanvas } from '../editor/flow-canvas.tsx';
import { CallEvidence } from './call-evidence.tsx';
import { callLabels } from './labels.ts';
import { otherParty, type LiveCallDetail } from './records.ts';

/** One call: where it is in its flow, what was said, and what came of it. */
export const CallDetail = memo(function CallDetail({ detail }: { detail: LiveCallDetail }) {
  const { say } = useI18n();
  const { call, document, state, turns, transport } = detail;
  const [clicked, setClicked] = useState('');
  const labels = callLabels(say);
  const stage = transport.at(-1)?.stage;
  const phase = labels[call.active && stage && stage !== 'ended' ? stage : call.status] ?? '—';
  const shown = clicked || state.node;
  const stepOf = (id: string) => document.nodes.find((step) => step.id === id);
  const titleOf = (id: string) => stepOf(id)?.title ?? id;
  const step = stepOf(shown);

  return (
    <div className="lc-detail">
      <header className="lc-summary">
        <div>
          <small className="muted">{call.test ? say('TEST CALL') : say('CUSTOMER CALL')}</small>
          <h3>
            <UserText text={document.name} />
          </h3>
          <Ltr text={otherParty(call)} />
        </div>
        <div>
          <ToneBadge tone={call.active ? 'green' : 'default'}>{phase}</ToneBadge>
          <small className="muted">
            {call.status_pending ? say('Awaiting final provider status') : labels[call.status]}
          </small>
        </div>
        <div>
          <strong>{turns.length}</strong>
          <small className="muted">{say('Recorded turns')}</small>
        </div>
      </header>
      <section className="lc-flow">
        <h4>
          {say('Flow during this call')} · <UserText text={titleOf(state.node)} />
        </h4>
        <FlowCanvas
          document={document}
          disabled
          followActive
          selected={shown}
          active={call.active ? state.node : undefined}
          onSelect={setClicked}
        />
        {step && (
          <details>
            <summary>{say('{0} · Instructions & transitions', [step.title])}</summary>
            <p dir="auto">{step.instructions}</p>
            {step.exits.map(({ target, when }) => (
              <p key={`${target} ${when}`} dir="auto">
                {titleOf(target)}: {when}
              </p>
            ))}
          </details>
        )}
        <p className="ns-faint">
          {say(
            'The call keeps its own revision. Editing the agent does not change a call already in progress.',
          )}
        </p>
      </section>
      <CallEvidence detail={detail} />
    </div>
  );
});
