import { formatPlatformTime, Icon, UserText, ToneBadge, useRowsOnScroll } from '../../kit/index.ts';
import { useI18n } from '../../runtime/index.ts';
import type { FlowRun, TurnAnswer } from './records.ts';

interface Props {
  run: FlowRun;
  backLabel: string;
  onClose(): void;
}

/** One conversation, turn by turn: what was said, the agent's steps, and the caller's words for each detail. */
export function ConversationReview({ run, backLabel, onClose }: Props) {
  const { say, lang } = useI18n();
  const { document, history, events } = run;
  const turns = useRowsOnScroll(events);
  const titleOf = (id: string) => document.nodes?.find((step) => step.id === id)?.title || id;
  const labelOf = (key: string) => document.fields?.find((field) => field.key === key)?.label || key;
  return (
    <div className="voice-page voice-review">
      <button type="button" className="ghost back-button" autoFocus onClick={onClose}>
        <Icon name="chevron" />
        {backLabel}
      </button>
      <header>
        <p className="ns-faint">{say('Conversation review')}</p>
        <h2>
          <UserText text={document.name} />
        </h2>
        <p className="muted">
          {formatPlatformTime(run.created_at, lang)}
          {' · '}
          {run.mode === 'simulation' ? say('Simulation') : say('Phone')}
        </p>
      </header>
      <ol className="voice-turns" ref={turns.list}>
        <li>
          <h3>{say('Opening')}</h3>
          <p className="voice-said">
            <UserText text={history[0]?.content ?? ''} />
          </p>
        </li>
        {turns.rows.map(({ version, result }) => (
          <li key={version}>
            <h3>
              {say('Turn {0}', [version])} · <UserText text={titleOf(result.state.node)} />
            </h3>
            {result.rejection && (
              <ToneBadge tone="amber">
                {result.rejection === 'model_timeout'
                  ? say('Model timed out · fallback delivered')
                  : say('Decision not validated · no action')}
              </ToneBadge>
            )}
            <p className="voice-said own">
              <UserText text={history[2 * version - 1]?.content ?? ''} />
            </p>
            <p className="voice-said">
              <UserText text={result.speech} />
            </p>
            <Path turn={result} titleOf={titleOf} />
            {result.receipt && (
              <p className="ns-faint">
                {result.receipt.simulated ? say('Test request saved') : say('Business request saved')}
                {' · '}
                <span className="web-ltr literal">{result.receipt.id}</span>
              </p>
            )}
            <Sources turn={result} labelOf={labelOf} />
          </li>
        ))}
      </ol>
    </div>
  );
}

/** The steps that the conversation went through in one turn, in reading direction. */
function Path({ turn: { trace }, titleOf }: { turn: TurnAnswer; titleOf(id: string): string }) {
  const { isRTL } = useI18n();
  if (!trace) return null;
  return (
    <p className="ns-faint">
      {[trace.from, ...trace.path].map((id, at) => (
        <span key={at}>
          {at > 0 && (isRTL ? ' ← ' : ' → ')}
          <UserText text={titleOf(id)} />
        </span>
      ))}
    </p>
  );
}

function Sources({ turn, labelOf }: { turn: TurnAnswer; labelOf(key: string): string }) {
  const { say } = useI18n();
  const { facts, evidence } = turn.state;
  return (
    <details>
      <summary>{say('Details and their source')}</summary>
      <dl className="voice-sources">
        {Object.entries(facts).map(([key, fact]) => (
          <div key={key}>
            <dt>
              <UserText text={labelOf(key)} />: <UserText text={fact} />
            </dt>
            <dd>{evidence[key] ? <q dir="auto">{evidence[key]}</q> : '—'}</dd>
          </div>
        ))}
      </dl>
    </details>
  );
}
