import { useState } from 'react';
import { useI18n, type Speech } from '../../runtime/index.ts';
import { AnalyticsExplorer } from './explorer.tsx';
import type { ExplorerView } from './explorer-columns.ts';
import { MessageMetrics } from './message-metrics.tsx';

type Report = 'overview' | ExplorerView;

const reports = (say: Speech['say']): Record<Report, string> => ({
  overview: say('Overview'),
  events: say('Event log'),
  links: say('Links'),
  flows: say('Flow performance'),
  goals: say('Goals'),
  growth: say('Audience growth'),
  conversions: say('Purchases & conversions'),
});

export default function AudienceAnalytics() {
  const { say } = useI18n();
  const [report, setReport] = useState<Report>('overview');
  return (
    <div className="aud-panel aud-analytics">
      <nav className="segmented" aria-label={say('Marketing reports')}>
        {Object.entries(reports(say)).map(([id, label]) => (
          <button
            key={id}
            type="button"
            data-report={id}
            aria-pressed={id === report}
            aria-current={id === report ? 'page' : undefined}
            onClick={() => setReport(id as Report)}
          >
            {label}
          </button>
        ))}
      </nav>
      {report === 'overview' ? <MessageMetrics /> : <AnalyticsExplorer view={report} onView={setReport} />}
    </div>
  );
}
