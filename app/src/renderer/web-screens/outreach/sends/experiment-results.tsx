import { messageOf } from '../../../../shared/error-mark.ts';
import { Failure, formatCount, formatPlatformTime, Placeholder } from '../../kit/index.ts';
import { useI18n } from '../../runtime/index.ts';
import { useAudience, useAudienceRead } from '../audience.ts';
import type { Experiment } from './campaign-records.ts';

interface Props {
  campaignId: string;
  /** Whether the campaign has an A/B test. If not, only emails that still wait or failed are shown. */
  hasExperiment?: boolean;
}

/** Results of an email's A/B test, and what still waits or failed in its queue. */
export function EmailExperimentResults({ campaignId, hasExperiment = true }: Props) {
  const { say } = useI18n();
  const { api } = useAudience();
  const { data, error, reload } = useAudienceRead(campaignId, () => api.sends.experiment(campaignId));
  return (
    <section className="aud-experiment">
      <h3>{hasExperiment ? say('A/B test results') : say('Email sending status')}</h3>
      {!data && error === undefined && <Placeholder rows={2} />}
      {data?.test && <Versions test={data.test} />}
      {hasExperiment && data && !data.test && (
        <p className="muted">{say('The test starts when the campaign enters the sending queue.')}</p>
      )}
      {data && <Queue queue={data.queue} />}
      <Failure>{error !== undefined && messageOf(error)}</Failure>
      <button type="button" onClick={() => reload({ quiet: true })}>
        {say('Refresh results')}
      </button>
    </section>
  );
}

function Versions({ test: { winner, versions, basis } }: { test: NonNullable<Experiment['test']> }) {
  const { say, lang } = useI18n();
  return (
    <>
      <p>
        {winner
          ? say('Version {0} selected', [winner])
          : say('Test in progress — the remaining audience waits for the observation window')}
      </p>
      <div className="web-grid">
        {versions.map(({ version, count, score }) => (
          <div key={version} className="aud-version" aria-current={version === winner || undefined}>
            <strong>{version}</strong>
            <p>
              {say('Test recipients')}: {formatCount(count, lang)}
            </p>
            {score && (
              <p>
                {say('Sent / recipients with an observed event')}:{' '}
                <bdi>
                  {formatCount(score.sent, lang)} / {formatCount(score.engaged, lang)}
                </bdi>
              </p>
            )}
          </div>
        ))}
      </div>
      {basis === 'tie_or_no_events_original_A' && (
        <p className="ns-faint">{say('No measured advantage; the original version A was retained.')}</p>
      )}
    </>
  );
}

function Queue({ queue }: Pick<Experiment, 'queue'>) {
  const { say, lang } = useI18n();
  const waits = (reason: string) =>
    reason === 'recipient_frequency_limit'
      ? say('Waiting for the frequency limit')
      : reason.startsWith('ab_')
        ? say('Waiting for the test')
        : say('Waiting for a retry');
  return (
    <ul>
      {queue
        .filter(({ status }) => status === 'retry' || status === 'failed')
        .map(({ status, reason, count, next_attempt_at }, at) => (
          <li key={at}>
            {formatCount(count, lang)}
            {' · '}
            {status === 'failed' ? say('Failed sends; inspect recipient details') : waits(reason)}
            {status === 'retry' && next_attempt_at && ` ${formatPlatformTime(next_attempt_at, lang)}`}
          </li>
        ))}
    </ul>
  );
}
