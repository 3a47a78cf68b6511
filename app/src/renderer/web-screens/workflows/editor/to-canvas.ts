// Turns a journey into the cards and connections on the canvas.
import type { GraphEdge, GraphNode } from '../../kit/graph/index.ts';
import type { MessageTemplate } from '../../messages/templates.ts';
import type { Speech } from '../../runtime/index.ts';
import type { Translate } from '../words.ts';
import {
  edgeStats,
  nodeHealth,
  nodeStats,
  nodeSummary,
  type JourneyRun,
  type NodeHealth,
  type NodeStats,
} from '../model/figures.ts';
import {
  edgeConditionLabel,
  mirrorForCanvas,
  nodeDisplayLabel,
  normalizeNodeType,
  type Data,
  type JourneyGraph,
} from '../model/graph.ts';
import { messagePreviewOf, type MessagePreview } from '../model/message-preview.ts';

export interface CardData {
  workflowType: string;
  typeLabel: string;
  label: string;
  summary: string;
  /** The settings of a message on Instagram or Facebook. */
  social?: Data;
  messagePreview?: MessagePreview;
  accent: string;
  icon: string;
  stats?: NodeStats;
  issueCount: number;
  health: NodeHealth;
  healthLabel: string;
}

const LOOKS: Record<string, [color: string, icon: string]> = {
  start: ['danger', 'play'],
  whatsapp_template: ['success', 'message'],
  wait_reply: ['accent', 'reply'],
  whatsapp_message: ['accent', 'message'],
  social_message: ['accent', 'message'],
  social_follow: ['accent', 'follower'],
  contact_detail: ['accent', 'person'],
  condition: ['accent', 'branch'],
  delay: ['warning', 'clock'],
  tag: ['accent', 'tag'],
  end: ['muted', 'flag'],
};

export function lookOf(type: string): { accent: string; icon: string } {
  const [color, icon] = LOOKS[type] ?? ['accent', 'steps'];
  return { accent: `var(--${color})`, icon };
}

interface CardOptions {
  runs: JourneyRun[];
  issuesByNode: Map<string, number>;
  activeTraceNodeId: string;
  dir: string;
  templates: MessageTemplate[];
  selected?: string;
}

export function toCanvasNodes(
  graph: JourneyGraph,
  tx: Translate,
  speech: Pick<Speech, 'say' | 'lang'>,
  { runs, issuesByNode, activeTraceNodeId, dir, templates, selected }: CardOptions,
): GraphNode<CardData>[] {
  return graph.nodes.map((node) => {
    const type = normalizeNodeType(node.type);
    const stats = nodeStats(node, graph, runs);
    const issueCount = issuesByNode.get(node.id) ?? 0;
    const health = nodeHealth(issueCount, node.id === activeTraceNodeId, stats);
    return {
      id: node.id,
      position: mirrorForCanvas(node.position, dir),
      isSelected: node.id === selected,
      data: {
        workflowType: type,
        typeLabel: tx(`workflow.type.${type}`),
        label: nodeDisplayLabel(node, tx),
        summary: nodeSummary(node, tx, speech),
        social: type === 'social_message' ? node.data : undefined,
        messagePreview: messagePreviewOf(node, templates),
        ...lookOf(type),
        stats,
        issueCount,
        health,
        healthLabel: tx(`workflow.nodeHealth.${health}`),
      },
    };
  });
}

export function toCanvasEdges(
  graph: JourneyGraph,
  tx: Translate,
  say: Speech['say'],
  selected?: string,
): GraphEdge[] {
  const names = new Map(graph.nodes.map((node) => [node.id, nodeDisplayLabel(node, tx)]));
  return graph.edges.map((edge) => {
    const own = edge.label || edgeConditionLabel(edge.condition, tx);
    const stats = edgeStats(edge, graph);
    const label = stats ? `${own || tx('workflow.edge.default')} · ${stats.passed}` : own;
    const { type } = edge.condition;
    return {
      id: edge.id,
      source: edge.source,
      target: edge.target,
      name: say('From “{0}” to “{1}”: {2}', [names.get(edge.source), names.get(edge.target), label || '—']),
      label,
      color: type === 'default' ? 'var(--muted)' : 'var(--accent)',
      hasArrow: true,
      isMoving: !!type && type !== 'default',
      isSelected: edge.id === selected,
    };
  });
}
