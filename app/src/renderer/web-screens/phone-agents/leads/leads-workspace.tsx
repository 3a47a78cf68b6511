import { useRef, useState } from 'react';
import { flushSync } from 'react-dom';
import { ConversationReview } from '../activity/conversation-review.tsx';
import type { FlowRun, Source } from '../activity/records.ts';
import {
  ErrorLine,
  Options,
  Outcome,
  Placeholder,
  RefreshButton,
  Segments,
  useFocusBack,
  useOneAction,
} from '../../kit/index.ts';
import { useI18n, useRead, useScreen } from '../../runtime/index.ts';
import { phoneErrorText } from '../errors.ts';
import type { LeadsWorkspaceProps } from '../panel-props.ts';
import type { ImprovementAdvice, LeadMetrics } from './insight-records.ts';
import { editorTimeZone } from './follow-up.ts';
import { LeadDetail } from './lead-detail.tsx';
import { LeadInsights } from './lead-insights.tsx';
import { LeadList } from './lead-list.tsx';
import type { LeadList as Leads, VoiceLead } from './records.ts';
import { leadsApi, type LeadFilters } from './requests.ts';

type Mode = 'leads' | 'insights';
interface Answer {
  list?: Leads;
  metrics?: LeadMetrics;
}

/** What the calls have brought in: leads to follow up, and what can be learned from all conversations. */
export default function LeadsWorkspace({ profile, dirty, onDirty, onRefine }: LeadsWorkspaceProps) {
  const { say } = useI18n();
  const { saveFile } = useScreen();
  const [mode, setMode] = useState<Mode>('leads');
  const [isWholeBusiness, setWholeBusiness] = useState(false);
  const [filters, setFilters] = useState<LeadFilters>({
    mode: 'phone',
    query: '',
    status: '',
    queue: 'all',
    sort: 'newest',
    offset: 0,
  });
  const [period, setPeriod] = useState({ start: '', end: '' });
  const [lead, setLead] = useState<VoiceLead>();
  const [run, setRun] = useState<FlowRun>();
  const [advised, setAdvised] = useState<{ key: string; advice: ImprovementAdvice }>();
  /** One lock for the lists, the open lead and the insights, so that one action runs at a time. */
  const acts = useOneAction((failure) => phoneErrorText(failure, say));
  const openers = useRef<{ lead?: HTMLElement; run?: HTMLElement }>({});

  const whose = { business_id: profile.business_id, pid: isWholeBusiness ? '' : profile.id };
  const tz = editorTimeZone();
  const key = JSON.stringify(mode === 'leads' ? [whose, filters, tz] : [whose, filters.mode, period]);
  const read = useRead<Answer>(key, async () =>
    mode === 'leads'
      ? { list: await leadsApi.list(whose, filters, tz) }
      : { metrics: await leadsApi.metrics(whose, filters.mode, period) },
  );
  const isLoading = !read.data && read.error === undefined;
  useFocusBack(isLoading);
  const busy = isLoading || acts.busy;
  // the previous list stays visible but disabled until the next one has loaded
  const kept = useRef<{ mode: Mode; answer: Answer }>(undefined);
  if (read.data) kept.current = { mode, answer: read.data };
  else if (read.error !== undefined) kept.current = undefined;
  const shown = kept.current?.mode === mode ? kept.current.answer : undefined;

  function narrow(change: Partial<LeadFilters>) {
    acts.forget();
    setFilters((now) => ({ ...now, offset: 0, ...change }));
  }
  const refresh = () => {
    setAdvised(undefined);
    return acts.run(() => read.reload({ quiet: true }));
  };
  const pressed = () => document.activeElement as HTMLElement;

  function openLead(id: string) {
    openers.current.lead = pressed();
    return acts.run(async () => setLead(await leadsApi.lead(id)));
  }
  function closeLead() {
    flushSync(() => setLead(undefined));
    openers.current.lead?.focus();
    setAdvised(undefined);
    void read.reload({ quiet: true }); // not through `acts`, so that the next lead can be opened meanwhile
  }
  function inspectRun(id: string) {
    openers.current.run = pressed();
    return acts.run(async () => setRun(await leadsApi.run(id)));
  }
  function closeRun() {
    flushSync(() => setRun(undefined));
    openers.current.run?.focus();
  }
  const exportLeads = () =>
    acts.run(async () => {
      const [{ filename, csv, rows }, { platformCsv }] = await Promise.all([
        leadsApi.exported(whose, filters, tz),
        import('../../../shared/platform-csv.ts'),
      ]);
      const { saved } = await saveFile(filename, platformCsv(csv));
      if (!saved) return '';
      return rows === 1 ? say('Exported 1 matching lead.') : say('Exported {0} matching leads.', [rows]);
    });
  const analyze = () =>
    acts.run(async () => setAdvised({ key, advice: await leadsApi.advice(profile, filters.mode, period) }));

  const sources: [Source, string][] = [
    ['phone', say('Phone calls')],
    ['simulation', say('Simulations')],
  ];
  return (
    <div className="voice-page">
      <Outcome notice={acts.notice} error={acts.error} />
      {run && (
        <ConversationReview
          run={run}
          backLabel={lead ? say('Back to lead') : say('Back to insights')}
          onClose={closeRun}
        />
      )}
      {lead && (
        <div hidden={!!run}>
          <LeadDetail
            key={lead.id}
            lead={lead}
            setLead={setLead}
            profile={profile}
            busy={busy}
            run={acts.run}
            dirty={dirty}
            onBack={closeLead}
            onInspect={inspectRun}
            onDirty={onDirty}
          />
        </div>
      )}
      <div className="voice-page" hidden={!!run || !!lead}>
        <header className="voice-heading">
          <div>
            <p className="ns-faint">{say('From call to opportunity')}</p>
            <h2>{say('Every call. Its next step.')}</h2>
          </div>
          <fieldset className="voice-calm" disabled={busy}>
            <Segments
              label={say('View')}
              names={{ leads: say('Lead workspace'), insights: say('Business insights') }}
              value={mode}
              onChange={setMode}
            />
          </fieldset>
        </header>
        <fieldset className="voice-calm web-toolbar" disabled={busy}>
          <label className="web-inline">
            {say('Source')}
            <select value={filters.mode} onChange={({ target }) => narrow({ mode: target.value as Source })}>
              <Options of={sources} />
            </select>
          </label>
          <label className="web-inline">
            {say('Scope')}
            <select
              value={isWholeBusiness ? 'business' : 'agent'}
              onChange={({ target }) => {
                setWholeBusiness(target.value === 'business');
                narrow({});
              }}
            >
              <option value="agent">{say('This agent')}</option>
              <option value="business">{say('All business agents')}</option>
            </select>
          </label>
          <RefreshButton onClick={refresh} />
        </fieldset>
        {read.error !== undefined && (
          <ErrorLine
            text={phoneErrorText(read.error, say)}
            onRetry={() => read.reload({ quiet: !!read.data })}
          />
        )}
        {isLoading && !shown && <Placeholder />}
        {shown?.list && (
          <LeadList
            list={shown.list}
            filters={filters}
            tz={tz}
            busy={busy}
            isLoading={isLoading}
            isWholeBusiness={isWholeBusiness}
            onNarrow={narrow}
            onSearch={(query) => (query === filters.query && !filters.offset ? refresh() : narrow({ query }))}
            onExport={exportLeads}
            onOpen={openLead}
          />
        )}
        {shown?.metrics && (
          <LeadInsights
            profile={profile}
            dirty={dirty}
            wholeBusiness={isWholeBusiness}
            metrics={shown.metrics}
            advice={advised?.key === key ? advised.advice : undefined}
            {...period}
            busy={busy}
            onStart={(start) => setPeriod({ ...period, start })}
            onEnd={(end) => setPeriod({ ...period, end })}
            onAnalyze={analyze}
            onRefine={onRefine}
            inspectRun={inspectRun}
          />
        )}
      </div>
    </div>
  );
}
