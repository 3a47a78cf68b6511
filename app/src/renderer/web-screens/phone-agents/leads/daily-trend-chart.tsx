import { formatCount, Ltr, Table } from '../../kit/index.ts';
import { useI18n } from '../../runtime/index.ts';
import type { Day } from './insight-records.ts';
import { TREND, trendLines, type Point } from './trend.ts';

const MARGIN = 6;
const { width, height } = TREND;
const points = (line: Point[]) => line.map(({ x, y }) => `${x},${y}`).join(' ');

export function DailyTrendChart({ daily }: { daily: Day[] }) {
  const { say, lang } = useI18n();
  if (!daily.length) return null;
  const { runs, leads } = trendLines(daily);
  const [only] = runs;
  return (
    <section className="voice-trend">
      <div className="voice-heading">
        <h3>{say('Conversations and leads over time')}</h3>
        <p className="voice-legend">
          <span>{say('Runs')}</span>
          <span className="is-leads">{say('With a lead')}</span>
        </p>
      </div>
      <svg
        role="img"
        aria-label={say('Daily trend. Exact values are in the table below.')}
        viewBox={`${-MARGIN} ${-MARGIN} ${width + 2 * MARGIN} ${height + 2 * MARGIN}`}
        preserveAspectRatio="none"
      >
        <line x1={0} y1={height} x2={width} y2={height} />
        <polyline points={points(runs)} />
        <polyline className="is-leads" points={points(leads)} />
        {daily.length === 1 && <circle cx={only?.x} cy={only?.y} r={4} />}
      </svg>
      <p className="voice-ends" dir="ltr">
        <span>{daily[0]?.day}</span>
        <span>{daily.at(-1)?.day}</span>
      </p>
      <details>
        <summary>{say('Daily data')}</summary>
        <Table
          label={say('Daily data')}
          dense
          rows={daily}
          rowKey={({ day }) => day}
          columns={[
            { id: 'day', label: say('Date · UTC'), cell: ({ day }) => <Ltr text={day} /> },
            {
              id: 'runs',
              label: say('Runs'),
              num: true,
              cell: ({ conversations }) => formatCount(conversations, lang),
            },
            {
              id: 'leads',
              label: say('With lead'),
              num: true,
              cell: ({ with_lead }) => formatCount(with_lead, lang),
            },
          ]}
        />
      </details>
    </section>
  );
}
