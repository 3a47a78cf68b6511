// Turns a flow into nodes and edges for the canvas.
import type { GraphEdge, GraphNode } from '../../kit/graph/index.ts';
import type { Speech } from '../../runtime/index.ts';
import type { StepKind, VoiceFlowDocument } from '../records.ts';

export interface StepCardData {
  kind: StepKind | 'global';
  kindLabel: string;
  title: string;
  /** The details that must be collected in this step. */
  details: string;
  isActive: boolean;
}

const TOPIC = 'topic:';
export const isTopic = (id: string) => id.startsWith(TOPIC);

export function toCanvasNodes(
  { nodes, fields, topics }: VoiceFlowDocument,
  selected: string,
  active: string | undefined,
  say: Speech['say'],
): GraphNode<StepCardData>[] {
  const kinds: Record<StepKind, string> = {
    conversation: say('Conversation'),
    confirm: say('Confirmation'),
    action: say('Action'),
    end: say('End'),
  };
  const labels = new Map(fields.map(({ key, label }) => [key, label]));
  const steps = nodes.map(({ id, kind, title, required, x, y }) => ({
    id,
    position: { x, y },
    isSelected: id === selected,
    data: {
      kind,
      kindLabel: kinds[kind] ?? kind,
      title,
      details: required.map((key) => labels.get(key) || key).join(' · '),
      isActive: id === active,
    },
  }));
  const questions = topics.map(({ id, title }, at) => ({
    id: TOPIC + id,
    position: { x: -300, y: 100 + 150 * at },
    isFixed: true,
    data: {
      kind: 'global' as const,
      kindLabel: say('Answer at any step, then resume'),
      title,
      details: '',
      isActive: false,
    },
  }));
  return [...steps, ...questions];
}

export function toCanvasEdges(
  { nodes, topics, start }: VoiceFlowDocument,
  active: string | undefined,
  say: Speech['say'],
): GraphEdge[] {
  const titles = new Map(nodes.map(({ id, title }) => [id, title]));
  const drawn = new Map<string, GraphEdge>();
  for (const { id, title, exits } of nodes)
    for (const { target, when } of exits) {
      const edge = `${id}:${target}`;
      // leave out connections to missing steps, and draw several between the same steps once
      if (!titles.has(target) || drawn.has(edge)) continue;
      drawn.set(edge, {
        id: edge,
        source: id,
        target,
        name: say('From “{0}” to “{1}”: {2}', [title, titles.get(target), when || '—']),
        label: when,
        color: 'var(--muted)',
        hasArrow: true,
        isMoving: id === active,
      });
    }
  const questions = titles.has(start)
    ? topics.map(({ id, title }) => ({
        id: TOPIC + id,
        source: TOPIC + id,
        target: start,
        name: say('“{0}” can be asked at any step', [title]),
        color: 'var(--edge)',
        isDashed: true,
      }))
    : [];
  return [...drawn.values(), ...questions];
}
