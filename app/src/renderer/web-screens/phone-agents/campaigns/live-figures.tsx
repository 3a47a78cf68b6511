// The figures of a campaign, updated while it runs.
import type { ReactNode } from 'react';
import { formatCount, Icon, Ltr, UserText, StatTile, Table } from '../../kit/index.ts';
import { useI18n } from '../../runtime/index.ts';
import { formatPercent, formatUsd, outcomeLabel } from './labels.ts';
import type { CampaignStatsSnapshot, VoiceCampaignConfig } from './records.ts';
import { outcomeBars, progressGroups } from './stats.ts';

interface Props {
  stats: CampaignStatsSnapshot;
  config: VoiceCampaignConfig;
  status: string;
}

export function LiveFigures({ stats, config, status }: Props) {
  const { say, lang } = useI18n();
  const { totals, variants } = stats;
  return (
    <>
      <div className="vc-figures">
        <Figure
          label={say('Contacts')}
          value={totals.contacts}
          note={config.require_consent && say('{0} with consent', [formatCount(totals.consented, lang)])}
        />
        <Figure label={say('Dial attempts')} value={totals.attempts} />
        <Figure label={say('Answered')} value={totals.answered} note={formatPercent(totals.answer_rate)} />
        <Figure
          label={say('Successes')}
          value={totals.successes}
          note={say('{0} of answered', [formatPercent(totals.success_rate)])}
        />
        <Figure
          label={say('Spent so far')}
          text={formatUsd(totals.cost_usd)}
          note={totals.budget_usd > 0 && say('of {0}', [formatUsd(totals.budget_usd)])}
        />
        <Figure label={say('Cost per success')} text={formatUsd(totals.cost_per_success_usd)} />
      </div>
      <CampaignProgressBar byStatus={stats.by_status} />
      <div className="vc-beside">
        <OutcomeBars stats={stats} config={config} />
        <ActiveCalls stats={stats} config={config} isRunning={status === 'running'} />
      </div>
      {variants.length > 1 && <VariantComparison stats={stats} />}
    </>
  );
}

interface FigureProps {
  label: string;
  value?: number;
  text?: string;
  note?: ReactNode;
}

const Figure = ({ label, value, text, note }: FigureProps) => (
  <div>
    <StatTile label={label} value={value} displayValue={text} />
    {note && <span className="ns-faint">{note}</span>}
  </div>
);

function CampaignProgressBar({ byStatus }: { byStatus: Record<string, number> }) {
  const { say, t, lang } = useI18n();
  const groups = progressGroups(byStatus);
  const total = groups.reduce((sum, { count }) => sum + count, 0);
  if (!total) return null;
  const labels = {
    done: t('statusWords.done'),
    active: say('Dialing or talking'),
    pending: say('Waiting'),
    closed: say('Will not be called'),
  };
  return (
    <div className="vc-progress" role="group" aria-label={say('Campaign progress')}>
      <div className="vc-bar">
        {groups.map(
          ({ id, count }) =>
            count > 0 && (
              <span
                key={id}
                data-group={id}
                title={`${labels[id]}: ${formatCount(count, lang)}`}
                style={{ flexGrow: count }}
              />
            ),
        )}
      </div>
      <ul>
        {groups.map(({ id, count }) => (
          <li key={id} data-group={id}>
            {labels[id]} <strong>{formatCount(count, lang)}</strong>
          </li>
        ))}
      </ul>
    </div>
  );
}

function OutcomeBars({ stats, config: { outcomes } }: Pick<Props, 'stats' | 'config'>) {
  const { say, lang } = useI18n();
  const bars = outcomeBars(stats.by_outcome, outcomes);
  return (
    <section className="vc-part" aria-label={say('Outcomes')}>
      <h3>{say('Outcomes')}</h3>
      {bars.length ? (
        <ul className="vc-outcomes">
          {bars.map(({ id, count, length, isSuccess }) => {
            const label = outcomeLabel(id, outcomes, say);
            return (
              <li key={id} title={`${label}: ${formatCount(count, lang)}`}>
                <span className="vc-success">
                  {isSuccess && (
                    <span role="img" aria-label={say('Success')}>
                      <Icon name="check" size={14} />
                    </span>
                  )}
                </span>
                <UserText text={label} />
                <span className="voice-bar">
                  <span style={{ inlineSize: `${length}%` }} />
                </span>
                <strong>{formatCount(count, lang)}</strong>
              </li>
            );
          })}
        </ul>
      ) : (
        <p className="muted">{say('Outcomes appear here after the first calls.')}</p>
      )}
    </section>
  );
}

interface ActiveCallsProps extends Pick<Props, 'stats' | 'config'> {
  isRunning: boolean;
}

function ActiveCalls({ stats: { active_calls: calls }, config, isRunning }: ActiveCallsProps) {
  const { say, lang } = useI18n();
  const hasVersions = config.variants.length > 1;
  return (
    <section className="vc-part" aria-label={say('Calls right now')}>
      <h3>
        {say('Calls right now')} <span className="muted">{formatCount(calls.length, lang)}</span>
      </h3>
      {calls.length ? (
        <ul className="vc-calls">
          {calls.map(({ call_id, name, phone, answered_at, variant }) => (
            <li key={call_id} data-answered={!!answered_at}>
              {name ? <UserText text={name} /> : <Ltr text={phone} />}
              <span className="muted">
                {answered_at ? say('Talking') : say('Dialing')}
                {hasVersions && ` · ${variant.toUpperCase()}`}
              </span>
            </li>
          ))}
        </ul>
      ) : (
        <p className="muted">
          {isRunning ? say('Waiting for the next calling window or a free line.') : say('No active calls.')}
        </p>
      )}
    </section>
  );
}

function VariantComparison({ stats: { variants } }: Pick<Props, 'stats'>) {
  const { say, lang } = useI18n();
  return (
    <section className="vc-part" aria-label={say('Version comparison')}>
      <h3>{say('Version comparison')}</h3>
      <Table
        dense
        label={say('Version comparison')}
        rows={variants}
        rowKey={({ variant }) => variant}
        columns={[
          { id: 'version', label: say('Version'), cell: ({ variant }) => variant.toUpperCase() },
          {
            id: 'contacts',
            label: say('Contacts'),
            num: true,
            cell: ({ contacts }) => formatCount(contacts, lang),
          },
          {
            id: 'answers',
            label: say('Answer rate'),
            num: true,
            cell: ({ answer_rate }) => formatPercent(answer_rate),
          },
          {
            id: 'successes',
            label: say('Success rate'),
            num: true,
            cell: ({ success_rate }) => formatPercent(success_rate),
          },
          { id: 'cost', label: say('Cost'), num: true, cell: ({ cost_usd }) => formatUsd(cost_usd) },
        ]}
      />
      <p className="ns-faint">
        {say('A difference is reliable only after dozens of answered calls per version.')}
      </p>
    </section>
  );
}
