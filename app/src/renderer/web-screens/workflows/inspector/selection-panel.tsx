import { RecordAround, useCopyOf } from '../../kit/index.ts';
import type { MessageTemplate } from '../../messages/templates.ts';
import { useI18n } from '../../runtime/index.ts';
import { useJourneyWords } from '../words.ts';
import type { JourneyDocument } from '../editor/use-open-journey.ts';
import {
  deleteSelected,
  insertNodeOnEdge,
  patchEdge,
  patchNode,
  patchNodeData,
  quickEdit,
  upstreamButtonTitles,
  type Edit,
  type QuickEdit,
} from '../model/edits.ts';
import { normalizeNodeType } from '../model/graph.ts';
import type { JourneyApi } from '../requests.ts';
import { JourneyEdgeInspector } from './edge-inspector.tsx';
import { JourneyNodeInspector } from './node-inspector.tsx';

interface Props {
  api: JourneyApi;
  doc: JourneyDocument;
  /** Whether to show only the settings that a campaign needs. */
  simple: boolean;
  templates: MessageTemplate[];
  /** Workflows that a step can run. */
  workflows: { id: string; name: string; status: string }[];
  isLocked: boolean;
  apply(edit: Edit | undefined): void;
  cleanUp(): void;
}

/** The settings of the selected step or connection, and buttons that add several steps behind it at once. */
export function SelectionPanel(props: Props) {
  const { api, doc, simple, templates, workflows, isLocked, apply, cleanUp } = props;
  const { say } = useI18n();
  const tx = useJourneyWords();
  const copyOf = useCopyOf();
  const { graph, selected } = doc;
  const node = graph.nodes.find(({ id }) => id === selected.node);
  const edge = graph.edges.find(({ id }) => id === selected.edge);
  const remove = () => apply(deleteSelected(graph, selected));
  const add = (kind: QuickEdit) => () => apply(quickEdit(graph, kind, selected.node ?? '', tx));
  return (
    <fieldset className="journey-lock" disabled={isLocked}>
      {node ? (
        <RecordAround key={node.id} value={copyOf('step', node.id)}>
          <JourneyNodeInspector
            {...{ api, node, simple, templates, workflows }}
            patchNode={(patch, typing) =>
              doc.changeGraph((now) => patchNode(now, node.id, patch), typing && `${node.id} ${typing}`)
            }
            patchNodeData={(patch, how) => {
              if (isLocked) return;
              const change = (now: typeof graph) => patchNodeData(now, node.id, patch);
              if (how?.isDefault) doc.amend(change);
              else doc.changeGraph(change, `${node.id} ${Object.keys(patch).join()}`);
            }}
            deleteNode={remove}
          />
        </RecordAround>
      ) : edge ? (
        <JourneyEdgeInspector
          key={edge.id}
          edge={edge}
          titles={upstreamButtonTitles(graph, edge.source)}
          sourceType={normalizeNodeType(graph.nodes.find(({ id }) => id === edge.source)?.type)}
          patchEdge={(patch, typing) =>
            doc.changeGraph((now) => patchEdge(now, edge.id, patch), typing && `${edge.id} ${typing}`)
          }
          deleteEdge={remove}
          insertNodeOnEdge={(on, type) => apply(insertNodeOnEdge(graph, on, type, tx))}
        />
      ) : (
        <p className="muted">{say('Select a step or a connection to change it.')}</p>
      )}
      <div className="journey-quick">
        <button type="button" onClick={add('reply_branch')}>
          {say('Add a reply branch')}
        </button>
        <button type="button" onClick={add('reminder')}>
          {say('Add a reminder')}
        </button>
        <button type="button" onClick={cleanUp}>
          {say('Clean up')}
        </button>
      </div>
    </fieldset>
  );
}
