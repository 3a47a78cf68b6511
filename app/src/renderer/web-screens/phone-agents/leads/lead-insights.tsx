import { useState } from 'react';
import { formatCount, UserText, StatTile } from '../../kit/index.ts';
import { useI18n, type Speech } from '../../runtime/index.ts';
import type { VoiceAgentProfile } from '../records.ts';
import { DailyTrendChart } from './daily-trend-chart.tsx';
import type { ImprovementAdvice, LastPosition, LeadMetrics } from './insight-records.ts';

interface Props {
  profile: VoiceAgentProfile;
  /** Whether the flow has unsaved edits. */
  dirty: boolean;
  wholeBusiness: boolean;
  metrics: LeadMetrics;
  advice?: ImprovementAdvice;
  start: string;
  end: string;
  busy: boolean;
  onStart(day: string): void;
  onEnd(day: string): void;
  onAnalyze(): unknown;
  /** Hands a text to the chat that builds the agent. */
  onRefine?(text: string): void;
  inspectRun(runId: string): unknown;
}

/** How conversations turn into leads, and what in the agent could be better. */
export function LeadInsights(props: Props) {
  const { profile, dirty, wholeBusiness, metrics, advice, busy, onAnalyze, onRefine } = props;
  const { say } = useI18n();
  const isOutdated = advice?.base_version !== undefined && advice.base_version !== profile.version;
  return (
    <>
      <div className="web-toolbar">
        <DayField label={say('From')} value={props.start} onChange={props.onStart} />
        <DayField label={say('Through')} value={props.end} onChange={props.onEnd} />
      </div>
      <Figures metrics={metrics} />
      <div className="voice-columns">
        <DailyTrendChart daily={metrics.daily} />
        <Funnel funnel={metrics.diagnostics.funnel} />
      </div>
      <LastSteps {...props} />
      <Rejections {...props} />
      <Cohorts revisions={metrics.revisions} />
      <section className="ns-card voice-page">
        <div className="voice-heading">
          <div>
            <h3>{say('Turn an insight into an improvement')}</h3>
            <p className="muted">
              {say(
                'AI reviews the saved draft and metrics, then proposes a change to test. Analysis incurs model usage.',
              )}
            </p>
          </div>
          <button type="button" disabled={busy || dirty || wholeBusiness} onClick={onAnalyze}>
            {say('Suggest improvements with AI')}
          </button>
        </div>
        {advice && (
          <>
            <p dir="auto">{advice.advice.summary}</p>
            <ul className="web-rows">
              {advice.advice.suggestions.map((one, at) => (
                <li key={at}>
                  <div className="voice-suggestion">
                    <h4 dir="auto" data-row-name="">
                      {one.finding}
                    </h4>
                    <p className="muted" dir="auto">
                      {one.evidence}
                    </p>
                    <p dir="auto">{one.proposed_change}</p>
                    <p dir="auto">{one.experiment}</p>
                    {onRefine && (
                      <button
                        type="button"
                        disabled={busy || dirty || isOutdated}
                        onClick={() => onRefine(`${one.proposed_change}\n${one.experiment}`)}
                      >
                        {say('Prepare change in editor')}
                      </button>
                    )}
                  </div>
                </li>
              ))}
            </ul>
          </>
        )}
      </section>
    </>
  );
}

interface DayFieldProps {
  label: string;
  value: string;
  onChange(day: string): void;
}

/** A field for a day. It doesn't report a half-typed year such as 20, which the browser takes for a valid one. */
function DayField({ label, value, onChange }: DayFieldProps) {
  const [typed, setTyped] = useState<string>();
  return (
    <label className="web-inline">
      {label}
      <input
        type="date"
        value={typed ?? value}
        onChange={({ target }) => {
          setTyped(target.value);
          const isWhole = target.value ? target.value >= '2000' : !target.validity.badInput;
          if (isWhole) onChange(target.value);
        }}
        onBlur={() => setTyped(undefined)}
      />
    </label>
  );
}

const difference = (now: number, before: number | undefined) =>
  before === undefined ? '—' : `${now > before ? '+' : ''}${now - before}`;

function Figures({ metrics }: { metrics: LeadMetrics }) {
  const { say, lang } = useI18n();
  const { conversations, with_lead, capture_rate: rate, turns, previous } = metrics;
  const rateBefore = previous?.capture_rate;
  const inPoints =
    rate === undefined || rateBefore === undefined
      ? '—'
      : `${formatCount(Math.round((rate - rateBefore) * 1000) / 10, lang)} ${say('pp')}`;
  const tiles: [label: string, value: string, compared?: string][] = [
    [
      say('Conversation runs'),
      formatCount(conversations, lang),
      difference(conversations, previous?.conversations),
    ],
    [say('Calls with a lead'), formatCount(with_lead, lang), difference(with_lead, previous?.with_lead)],
    [say('Lead capture rate'), rate === undefined ? '—' : `${Math.round(rate * 100)}%`, inPoints],
    [say('Turns'), formatCount(turns, lang)],
  ];
  return (
    <section className="voice-page">
      <div className="voice-figures">
        {tiles.map(([label, value, compared]) => (
          <div key={label}>
            <StatTile label={label} displayValue={value} />
            {compared && (
              <span className="ns-faint">
                <bdi>{compared}</bdi> {say('vs. previous period')}
              </span>
            )}
          </div>
        ))}
      </div>
      <p className="ns-faint">
        <span className="web-ltr">{`${metrics.start} — ${metrics.end}`}</span>
        {' · UTC. '}
        {say(
          'All runs initialized in the period, including attempts that did not connect. Simulations stay separate.',
        )}
      </p>
      {previous && (
        <p className="ns-faint">
          {say('Compared with the equally sized period:')}{' '}
          <span className="web-ltr">{`${previous.start} — ${previous.end}`}</span>
          {'. '}
          {say('Today may be partial; differences do not prove an agent change caused improvement.')}
        </p>
      )}
    </section>
  );
}

function Funnel({ funnel }: { funnel: LeadMetrics['diagnostics']['funnel'] }) {
  const { say, lang } = useI18n();
  const rows: [string, number | undefined][] = [
    [say('Run initialized'), funnel.initialized],
    [say('At least one committed turn'), funnel.with_turn],
    [say('Confirmed lead saved'), funnel.with_lead],
  ];
  return (
    <section className="voice-funnel">
      <h3>{say('From opening to a saved lead')}</h3>
      {rows.map(([name, count]) => (
        <div key={name}>
          <span>{name}</span>
          <strong>{count === undefined ? '—' : formatCount(count, lang)}</strong>
          <span className="voice-bar" aria-hidden="true">
            <span
              style={{ inlineSize: `${funnel.initialized ? (100 * (count ?? 0)) / funnel.initialized : 0}%` }}
            />
          </span>
        </div>
      ))}
      <p className="ns-faint">
        {say('A saved turn is not proof of audio playback. A saved lead is not proof of a sale.')}
      </p>
    </section>
  );
}

const runCount = ({ say, lang }: Speech, runs: number) =>
  runs === 1 ? say('1 run') : say('{0} runs', [formatCount(runs, lang)]);

function turnCount({ say, lang }: Speech, turns: number, runs: number) {
  if (turns === 1) return say('1 turn in 1 run');
  const [allTurns, allRuns] = [formatCount(turns, lang), formatCount(runs, lang)];
  return runs === 1
    ? say('{0} turns in 1 run', [allTurns])
    : say('{turns} turns across {runs} runs', { turns: allTurns, runs: allRuns });
}

function LastSteps({ profile, dirty, wholeBusiness, metrics, busy, onRefine, inspectRun }: Props) {
  const speech = useI18n();
  const { say } = speech;
  const groups = metrics.diagnostics.last_positions;
  const askFor = ({ node_title, revision_id, conversations }: LastPosition) =>
    say(
      'Review step "{title}" against revision {revision}. {count} runs had turns but no saved lead, and this was their last recorded step. This is not abandonment or causal evidence. Propose a focused improvement only if the process supports it; preserve grants.',
      { title: node_title, revision: revision_id, count: conversations },
    );
  return (
    <section className="voice-page">
      <div>
        <p className="ns-faint">{say('Where to look next')}</p>
        <h3>{say('Last steps without a saved lead')}</h3>
        <p className="muted">
          {say(
            'A run may still be active. Top 12 groups, separated by agent and revision. Inspect a sample before deciding what to change.',
          )}
        </p>
      </div>
      {groups.length ? (
        <ul className="web-rows voice-samples" aria-label={say('Last steps without a saved lead')}>
          {groups.map((group) => (
            <li key={`${group.revision_id}:${group.node}:${group.state}`}>
              <div className="web-row">
                <div className="set-text">
                  <h4 data-row-name="">
                    <UserText text={group.node_title || group.node} />
                  </h4>
                  <p className="panel-row-line">
                    <UserText text={group.profile_name} /> · <bdi data-row-name="">{group.revision_id}</bdi>
                  </p>
                </div>
                <span className="ns-badge">{runCount(speech, group.conversations)}</span>
              </div>
              <div className="ns-row">
                <button type="button" disabled={busy} onClick={() => inspectRun(group.example_run_id)}>
                  {say('Inspect call')}
                </button>
                {onRefine && !wholeBusiness && group.profile_id === profile.id && (
                  <button type="button" disabled={busy || dirty} onClick={() => onRefine(askFor(group))}>
                    {say('Review in editor')}
                  </button>
                )}
              </div>
            </li>
          ))}
        </ul>
      ) : (
        <p className="empty">{say('No runs with turns but without a saved lead in this period.')}</p>
      )}
    </section>
  );
}

function Rejections({ metrics, busy, inspectRun }: Props) {
  const speech = useI18n();
  const { say } = speech;
  const groups = metrics.diagnostics.rejections;
  const reasons: Record<string, string> = {
    model_timeout: say('Model timeout'),
    invalid_decision: say('Decision validation'),
    invalid_model_response: say('Invalid model response'),
  };
  if (!groups.length) return null;
  return (
    <details>
      <summary>{say('Validation and fallback events')}</summary>
      <ul className="web-rows">
        {groups.map(({ reason, turns, conversations, example_run_id }) => (
          <li key={reason}>
            <div className="web-row">
              <div className="set-text">
                <h4 data-row-name="">{reasons[reason] ?? say('Validation event')}</h4>
                <p className="panel-row-line">
                  {turnCount(speech, turns, conversations)}
                  {' · '}
                  <bdi>{reason}</bdi>
                </p>
              </div>
              <button type="button" disabled={busy} onClick={() => inspectRun(example_run_id)}>
                {say('View source')}
              </button>
            </div>
          </li>
        ))}
      </ul>
    </details>
  );
}

function Cohorts({ revisions }: Pick<LeadMetrics, 'revisions'>) {
  const speech = useI18n();
  const { say, lang } = speech;
  return (
    <details>
      <summary>{say('Revision cohorts')}</summary>
      <ul className="voice-points">
        {revisions.map(({ profile_id, revision_id, conversations, with_lead }) => (
          <li key={`${profile_id}:${revision_id}`}>
            <bdi>{revision_id}</bdi>
            {' · '}
            {runCount(speech, conversations)}
            {' · '}
            {say('{0} with a lead', [formatCount(with_lead, lang)])}
          </li>
        ))}
      </ul>
    </details>
  );
}
