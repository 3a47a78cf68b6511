import { formatCount } from '../../kit/index.ts';
import { numberFormatter } from '../../runtime/formatters.ts';
import { useI18n } from '../../runtime/index.ts';
import type { DeliveryFailureSummary } from './campaign-records.ts';

interface Props {
  summary: DeliveryFailureSummary | undefined;
  onRefresh?(): unknown;
}

/** Why a campaign's messages didn't arrive, and what helps. */
export function FailureSummary({ summary, onRefresh }: Props) {
  const { say, lang } = useI18n();
  return (
    <section className="aud-failures">
      <header className="ns-row">
        <h3 className="ns-grow">{say('Why messages were not delivered')}</h3>
        {!!summary?.total && (
          <p>
            <strong>{formatCount(summary.total, lang)}</strong> {say('sending or delivery failures')}
          </p>
        )}
        {onRefresh && (
          <button type="button" className="ghost" onClick={onRefresh}>
            {say('Refresh data')}
          </button>
        )}
      </header>
      {!summary ? (
        <p className="muted">{say('Failure details are currently unavailable.')}</p>
      ) : !summary.total ? (
        <p className="muted">{say('No failures recorded so far.')}</p>
      ) : (
        <ul>
          {summary.groups.map(({ code, count, explanations }, at) => {
            const words = explanations[lang === 'he' ? 'he' : 'en'] ?? explanations.en;
            const share = Math.min(100, Math.max(0, (count / summary.total) * 100));
            return (
              <li key={code || at}>
                <p className="aud-ends">
                  <strong dir="auto">{words?.label || say('Failure cause not identified')}</strong>
                  <span>{formatCount(count, lang)}</span>
                </p>
                <span className="aud-share" aria-hidden="true">
                  <span style={{ inlineSize: `${share}%` }} />
                </span>
                <p className="ns-faint">
                  <bdi>{numberFormatter(lang, { maximumFractionDigits: 1 }).format(share)}%</bdi>{' '}
                  {say('of failures')}
                  {code && (
                    <>
                      {' · '}
                      {say('Error code')}: <bdi>{code}</bdi>
                    </>
                  )}
                </p>
                <p>
                  {say('What to do')}:{' '}
                  <bdi>{words?.action || say('Review campaign details before retrying.')}</bdi>
                </p>
              </li>
            );
          })}
        </ul>
      )}
      <p className="ns-faint">
        {say('Based on updates received so far. Acceptance for sending is not confirmation of delivery.')}
      </p>
    </section>
  );
}
