import { asList, asNumber, asRecord, texts } from '../../../screens/host/index.ts';
import { formatPlatformTime, IconButton, UserText } from '../../kit/index.ts';
import { useI18n } from '../../runtime/index.ts';
import { useJourneyWords } from '../words.ts';
import { journeyGraphOf, newElementId, type Data, type JourneyGraph } from '../model/graph.ts';

export interface JourneyVersion {
  id: string;
  name: string;
  created_at: string;
  nodes_count: number;
  graph: JourneyGraph;
}

export const versionsIn = (settings: Data): JourneyVersion[] =>
  asList(settings.workflow_versions).map((value) => {
    const { nodes_count, graph } = asRecord(value);
    const kept = journeyGraphOf({ graph });
    return {
      ...texts(value, 'id', 'name', 'created_at'),
      nodes_count: asNumber(nodes_count) || kept.nodes.length,
      graph: kept,
    };
  });

/** Adds a version. All other settings stay as they are. */
export const withVersion = (settings: Data, name: string, graph: JourneyGraph): Data => ({
  ...settings,
  workflow_versions: [
    {
      id: newElementId('version'),
      name,
      created_at: new Date().toISOString(),
      nodes_count: graph.nodes.length,
      graph: { nodes: graph.nodes, edges: graph.edges, version: 1 },
    },
    ...asList(settings.workflow_versions),
  ],
});

interface Props {
  versions: JourneyVersion[];
  publishedAt: string;
  isBusy: boolean;
  saveVersion(): void;
  markPublished(): void;
  restoreVersion(version: JourneyVersion): void;
}

export function JourneyVersionsPanel(props: Props) {
  const { versions, publishedAt, isBusy, saveVersion, markPublished, restoreVersion } = props;
  const { lang } = useI18n();
  const tx = useJourneyWords();
  const time = (value: string) => formatPlatformTime(value, lang);
  return (
    <>
      <div className="ns-row">
        <button type="button" disabled={isBusy} onClick={saveVersion}>
          {tx('workflow.saveVersion')}
        </button>
        <button type="button" disabled={isBusy} onClick={markPublished}>
          {tx('workflow.markPublished')}
        </button>
      </div>
      <p className="muted">
        {publishedAt ? tx('workflow.publishedAt', { time: time(publishedAt) }) : tx('workflow.notPublished')}
      </p>
      {!versions.length && <p className="muted">{tx('workflow.noVersions')}</p>}
      <ul className="journey-issues">
        {versions.map((version) => (
          <li key={version.id} className="ns-row">
            <span className="ns-grow">
              <UserText text={version.name || version.id} namesRow />
              <span className="ns-faint">
                {time(version.created_at)} / {version.nodes_count} {tx('workflow.nodes')}
              </span>
            </span>
            <IconButton
              icon="rewind"
              label={tx('workflow.restoreVersion')}
              disabled={isBusy}
              onClick={() => restoreVersion(version)}
            />
          </li>
        ))}
      </ul>
    </>
  );
}
