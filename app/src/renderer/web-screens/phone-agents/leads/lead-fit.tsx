import { useState } from 'react';
import { formatPlatformTime, UserText, StatTile, ToneBadge, type Tone } from '../../kit/index.ts';
import { useI18n } from '../../runtime/index.ts';
import type { VoiceAgentProfile } from '../records.ts';
import { assessmentDelta } from './follow-up.ts';
import type { AssessmentResult, VoiceLead } from './records.ts';

interface Props {
  lead: VoiceLead;
  profile: VoiceAgentProfile;
  busy: boolean;
  dirty: boolean;
  /** Whether the follow-up already has a next step. */
  hasNextStep: boolean;
  onAssess(): Promise<unknown>;
  onRecommend(nextStep: string): void;
  /** Brings back the next step that a recommendation replaced. Missing once the recommended one was edited. */
  onUndo?(): void;
}

/** How well the lead fits what the business looks for, with the reasons. */
export function LeadFit(props: Props) {
  const { lead, profile, busy, dirty, hasNextStep, onAssess, onRecommend, onUndo } = props;
  const { say, lang } = useI18n();
  const [chosenId, choose] = useState('');
  const { assessments } = lead;
  const at = Math.max(
    0,
    assessments.findIndex(({ id }) => id === chosenId),
  );
  const chosen = assessments[at];
  const isOwn = lead.profile_id === profile.id;
  const isOfEarlierDraft = isOwn && chosen && chosen.revision_id !== `draft:${profile.version}`;

  return (
    <section className="voice-page">
      <div className="voice-heading">
        <div>
          <p className="ns-faint">{say('A conclusion and its evidence')}</p>
          <h3>{say('Fit assessment')}</h3>
        </div>
        <button
          type="button"
          disabled={busy || dirty || !isOwn}
          onClick={() => void onAssess().then(() => choose(''))}
        >
          {say('Assess using saved criteria')}
        </button>
      </div>
      <p className="ns-faint">
        {say(
          'Assessment uses confirmed caller details and incurs model usage. Fit is not a sales probability. Select the originating agent to analyze its lead.',
        )}
      </p>
      {assessments.length > 1 && (
        <label className="web-inline">
          {say('Saved assessment')}
          <select value={chosen?.id} onChange={({ target }) => choose(target.value)}>
            {assessments.map(({ id, created_at, revision_id }, index) => (
              <option key={id} value={id}>
                {index ? '' : `${say('Latest')} · `}
                {formatPlatformTime(created_at, lang)} · {revision_id}
              </option>
            ))}
          </select>
        </label>
      )}
      {isOfEarlierDraft && (
        <p className="voice-warning">
          {say(
            'This assessment uses an earlier draft. You can assess again against the current saved settings.',
          )}
        </p>
      )}
      {chosen && (
        <>
          <div className="voice-figures">
            <StatTile label={say('Fit from known evidence')} displayValue={chosen.result.score ?? '—'} />
            <StatTile label={say('Criteria coverage')} displayValue={`${chosen.result.coverage}%`} />
          </div>
          <p dir="auto">{chosen.result.summary}</p>
          <p className="ns-faint">
            {say('Assessment basis:')} <bdi>{chosen.revision_id}</bdi> · {say('Confirmed caller details')}
          </p>
          <Comparison newer={chosen.result} older={assessments[at + 1]?.result} />
          <Ratings lead={lead} result={chosen.result} />
          {chosen.result.next_step && (
            <div className="voice-advice">
              <p dir="auto">{chosen.result.next_step}</p>
              <button type="button" disabled={busy} onClick={() => onRecommend(chosen.result.next_step)}>
                {hasNextStep
                  ? say('Replace next-step draft with recommendation')
                  : say('Use in follow-up draft')}
              </button>
              {onUndo && (
                <p className="ns-row">
                  <span role="status">
                    {say('Recommendation copied to the follow-up draft above. Review and save when ready.')}
                  </span>
                  <button type="button" className="ghost" onClick={onUndo}>
                    {say('Undo replacement')}
                  </button>
                </p>
              )}
            </div>
          )}
        </>
      )}
    </section>
  );
}

const signed = (difference: number) => `${difference > 0 ? '+' : ''}${difference}`;

function Comparison({ newer, older }: { newer: AssessmentResult; older?: AssessmentResult }) {
  const { say } = useI18n();
  const delta = assessmentDelta(newer, older);
  if (!delta) return null;
  return (
    <div>
      <h4>{say('Compared with the previous assessment')}</h4>
      <p>
        {say('Score change:')} <bdi>{delta.score === undefined ? '—' : signed(delta.score)}</bdi>
        {' · '}
        {say('Coverage change:')} <bdi>{signed(delta.coverage)}</bdi> {say('pp')}
      </p>
      <p className="ns-faint">
        {delta.sameRubric
          ? say('Same criteria. Differences can also come from model judgment.')
          : say('Criteria changed; this does not mean the lead itself improved.')}
      </p>
    </div>
  );
}

const tones: Record<string, Tone> = { met: 'green', partial: 'amber', not_met: 'red' };

function Ratings({ lead, result }: { lead: VoiceLead; result: AssessmentResult }) {
  const { say } = useI18n();
  const words: Record<string, string> = {
    met: say('Met'),
    partial: say('Partial'),
    not_met: say('Not met'),
  };
  const titleOf = (id: string) => result.rubric.criteria?.find((one) => one.id === id)?.title || id;
  return (
    <>
      <ul className="web-rows">
        {result.ratings.map(({ criterion_id, rating, reason, evidence_fields }) => (
          <li key={criterion_id}>
            <div className="web-row">
              <div className="set-text">
                <h4>
                  <UserText text={titleOf(criterion_id)} />
                </h4>
                <p dir="auto">{reason}</p>
                <p className="panel-row-line">
                  {evidence_fields.length
                    ? evidence_fields.map((key, at) => (
                        <span key={key}>
                          {at > 0 && ' · '}
                          <UserText text={lead.field_labels[key] || key} />:{' '}
                          <UserText text={lead.facts[key] ?? '—'} />
                        </span>
                      ))
                    : say('Insufficient information')}
                </p>
              </div>
              <ToneBadge tone={tones[rating]}>{words[rating] ?? say('Unknown')}</ToneBadge>
            </div>
          </li>
        ))}
      </ul>
      {!!result.missing_information.length && (
        <div>
          <h4>{say('What to clarify next')}</h4>
          <ul className="voice-points">
            {result.missing_information.map((point) => (
              <li key={point} dir="auto">
                {point}
              </li>
            ))}
          </ul>
        </div>
      )}
    </>
  );
}
