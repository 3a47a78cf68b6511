// The results of a journey: its counters, and where each contact is in it.
import {
  DetailRow,
  ErrorLine,
  formatPlatformTime,
  UserText,
  StatTile,
  useOneAction,
} from '../../kit/index.ts';
import { useI18n } from '../../runtime/index.ts';
import { StepFigures } from '../step-figures.tsx';
import { useJourneyWords } from '../words.ts';
import { isCompleted, isFailed, nodeStats, type JourneyRun } from '../model/figures.ts';
import { nodeDisplayLabel, type JourneyGraph } from '../model/graph.ts';
import { entryTemplateNode } from '../model/graph.ts';
import type { JourneyApi } from '../requests.ts';
import { Select } from '../inspector/fields.tsx';

export function JourneyCountersPanel({ graph, runs }: { graph: JourneyGraph; runs: JourneyRun[] }) {
  const tx = useJourneyWords();
  const entry = entryTemplateNode({ graph });
  const stats = entry && nodeStats(entry, graph, runs);
  return (
    <>
      <div className="journey-tiles">
        <StatTile label={tx('workflow.runs')} value={runs.length} />
        <StatTile label={tx('workflow.completed')} value={runs.filter(isCompleted).length} />
        <StatTile label={tx('workflow.failed')} value={runs.filter(isFailed).length} />
      </div>
      {stats ? <StepFigures stats={stats} /> : <p className="muted">{tx('workflow.analyticsEmpty')}</p>}
    </>
  );
}

interface TraceProps {
  api: JourneyApi;
  runs: JourneyRun[];
  run: JourneyRun | undefined;
  onChoose(id: string): void;
  graph: JourneyGraph;
  /** Called after a run was paused, resumed or stopped. */
  onChange(): Promise<void>;
}

export function JourneyTracePanel({ api, runs, run, onChoose, graph, onChange }: TraceProps) {
  const { lang } = useI18n();
  const tx = useJourneyWords();
  const time = (value: string) => formatPlatformTime(value, lang);
  const status = (one: JourneyRun) => tx(`workflow.status.${one.status.toLowerCase()}`);
  const id = run?.current_node_id || graph.nodes[0]?.id;
  const active = graph.nodes.find((node) => node.id === id);
  return (
    <>
      <Select
        label={tx('workflow.selectRun')}
        value={run?.id ?? ''}
        disabled={!runs.length}
        options={
          runs.length
            ? runs.map(
                (one) =>
                  [
                    one.id,
                    `${one.contact_full_name || one.contact_phone || one.id} / ${status(one)}`,
                  ] as const,
              )
            : [['', tx('workflow.noTraceRuns')]]
        }
        onChange={onChoose}
      />
      {run && (
        <>
          <dl className="web-details">
            <DetailRow label={tx('workflow.statusLabel')} value={status(run)} />
            <DetailRow
              label={tx('workflow.activeNode')}
              value={active ? <UserText text={nodeDisplayLabel(active, tx)} /> : id}
            />
            {run.wake_at && <DetailRow label={tx('workflow.nextWake')} value={time(run.wake_at)} />}
            <DetailRow label={tx('workflow.updatedAt')} value={time(run.updated_at || run.created_at)} />
          </dl>
          {run.last_error && <ErrorLine text={run.last_error} />}
          <JourneyRunControls key={run.id} api={api} run={run} onChange={onChange} />
        </>
      )}
    </>
  );
}

interface ControlProps {
  api: JourneyApi;
  run: JourneyRun | undefined;
  onChange(): Promise<void>;
}

function JourneyRunControls({ api, run, onChange }: ControlProps) {
  const { say } = useI18n();
  const { busy, error, run: act, stop, isStopping } = useOneAction();
  if (!run || !['active', 'paused'].includes(run.status)) return null;

  const press = (action: 'pause' | 'resume' | 'stop') => () =>
    (action === 'resume' ? act : stop)(async () => {
      await api.controlRun(run, action);
      await onChange();
    }, action);
  return (
    <>
      <div className="ns-row">
        {run.status === 'paused' ? (
          <button type="button" disabled={busy || isStopping()} onClick={press('resume')}>
            {say('Resume')}
          </button>
        ) : (
          <button type="button" disabled={isStopping('pause')} onClick={press('pause')}>
            {say('Pause')}
          </button>
        )}
        <button type="button" className="danger" disabled={isStopping('stop')} onClick={press('stop')}>
          {say('Stop')}
        </button>
      </div>
      {error && <ErrorLine text={error} />}
    </>
  );
}
