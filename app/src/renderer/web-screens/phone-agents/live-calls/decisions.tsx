import { Fragment, memo } from 'react';
import { joined } from '../../../words/figures.ts';
import { UserText } from '../../kit/index.ts';
import { useI18n } from '../../runtime/index.ts';
import type { VoiceFlowDocument } from '../records.ts';
import { CollectedDetails } from './collected-details.tsx';
import { CallValueView } from './call-value.tsx';
import { timeOfDay } from './conversation.tsx';
import { callLabels } from './labels.ts';
import type { CallTransportEvent, LiveCallTurn } from './records.ts';

interface Props {
  document: VoiceFlowDocument;
  turns: LiveCallTurn[];
  transport: CallTransportEvent[];
}

/** For each turn of a call: why it led to the next step, and what it caused. */
export function Decisions({ document, turns, transport }: Props) {
  const { say, lang } = useI18n();
  const labels = callLabels(say);
  return (
    <>
      <p className="ns-faint">{say('Selected paths, validation and saved execution results.')}</p>
      {!turns.length && <p className="muted">{say('Decisions appear after the first response.')}</p>}
      {turns.map((turn) => (
        <TurnDecision key={turn.version} document={document} turn={turn} />
      ))}
      <details>
        <summary>{say('Audio transport events')}</summary>
        {transport.map(({ stage, created_at }, at) => (
          <p key={at}>{joined(timeOfDay(created_at, lang), labels[stage])}</p>
        ))}
      </details>
    </>
  );
}

const TurnDecision = memo(function TurnDecision({
  document,
  turn,
}: Omit<Props, 'turns' | 'transport'> & { turn: LiveCallTurn }) {
  const { say, lang } = useI18n();
  const { state, receiptId, service, service_input } = turn;
  const hasResult = service !== null && service !== undefined;
  return (
    <article className="lc-turn">
      <h5>{joined(say('Turn {0}', [turn.version]), timeOfDay(turn.created_at, lang))}</h5>
      <strong>
        <UserText text={stepTitle(document, state.node)} />
      </strong>
      <Decision document={document} turn={turn} />
      {receiptId && <p>{say('Request saved {0}', [receiptId])}</p>}
      {hasResult && (
        <>
          {service_input !== null && service_input !== undefined && (
            <details>
              <summary>{say('Input sent to the tool')}</summary>
              <CallValueView value={service_input} />
            </details>
          )}
          <h6>{say('Action or check result')}</h6>
          <CallValueView value={service} />
        </>
      )}
      <details>
        <summary>{say('Details & sources in this turn')}</summary>
        <CollectedDetails fields={document.fields} state={state} />
      </details>
    </article>
  );
});

const stepTitle = ({ nodes }: VoiceFlowDocument, id: string) =>
  nodes.find((step) => step.id === id)?.title ?? id;

function Decision({ document, turn }: { document: VoiceFlowDocument; turn: LiveCallTurn }) {
  const { say, isRTL } = useI18n();
  const { rejected, rejection, trace, topic } = turn;
  if (rejected)
    return (
      <p className="voice-warning">
        {rejection === 'model_timeout'
          ? say('Processing timed out; fallback prepared.')
          : say('The response did not validate; no new action was authorized.')}
      </p>
    );
  if (trace.path.length) {
    const steps = [trace.from, ...trace.path];
    return (
      <p className="lc-path">
        {steps.map((id, at) => {
          const before = document.nodes.find((step) => step.id === steps[at - 1]);
          const exit = before?.exits.find(({ target }) => target === id);
          return (
            <Fragment key={at}>
              {at > 0 && (
                <span className="muted">
                  {` ${isRTL ? '←' : '→'} `}
                  {exit && <UserText text={exit.when} />}{' '}
                </span>
              )}
              <UserText text={stepTitle(document, id)} />
            </Fragment>
          );
        })}
      </p>
    );
  }
  if (topic)
    return (
      <p>
        {say('Answer from approved knowledge: {0}', [
          document.topics.find(({ id }) => id === topic)?.title ?? topic,
        ])}
      </p>
    );
  return <p className="muted">{say('Stayed on the current step')}</p>;
}
