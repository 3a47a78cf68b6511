import type { MenuItem } from '../../../controls/floating-menu.ts';
import type { Translate } from '../words.ts';
import {
  deleteEdge,
  deleteNode,
  duplicateNode,
  insertNodeOnEdge,
  patchEdge,
  type Edit,
} from '../model/edits.ts';
import { hasSocialNodes, JOURNEY_NODE_TYPES, type JourneyGraph } from '../model/graph.ts';

interface Ways {
  tx: Translate;
  apply(edit: Edit | undefined): void;
  /** Adds a step where the owner has clicked. */
  addStep(type: string): void;
}

/** The menu for the clicked step or connection, or for the empty canvas. */
export function journeyMenu(
  graph: JourneyGraph,
  { node, edge }: Pick<Edit, 'node' | 'edge'>,
  { tx, apply, addStep }: Ways,
): MenuItem[] {
  if (edge) {
    const message = hasSocialNodes(graph) ? 'social_message' : 'whatsapp_message';
    const otherwise = { condition: { type: 'default' }, label: tx('workflow.edge.default') };
    return [
      ...['wait_reply', message, 'condition', 'delay', 'tag'].map((type) => ({
        label: tx('workflow.insertNode', { node: tx(`workflow.node.${type}`) }),
        run: () => apply(insertNodeOnEdge(graph, edge, type, tx)),
      })),
      'divider',
      {
        label: tx('workflow.edge.makeDefault'),
        run: () => apply({ graph: patchEdge(graph, edge, otherwise), edge }),
      },
      { label: tx('workflow.deleteEdge'), danger: true, run: () => apply(deleteEdge(graph, edge)) },
    ];
  }
  const steps = JOURNEY_NODE_TYPES.map((type) => ({
    label: tx(`workflow.add.${type}`),
    run: () => addStep(type),
  }));
  const ofStep: MenuItem[] = node
    ? [
        'divider',
        { label: tx('workflow.duplicateNode'), run: () => apply(duplicateNode(graph, node, tx)) },
        { label: tx('workflow.deleteNode'), danger: true, run: () => apply(deleteNode(graph, node)) },
      ]
    : [];
  return [{ heading: tx('workflow.openCommands') }, ...steps, ...ofStep];
}
