// The nodes and edges that a canvas is given, and their conversion for the library that draws them.
import { MarkerType, type Edge, type Node } from '@xyflow/react';
import { isEqual } from '../../../shared/is-equal.ts';

export interface GraphPoint {
  x: number;
  y: number;
}

export interface GraphNode<Data extends object> {
  id: string;
  /** The upper left corner of the node's card. */
  position: GraphPoint;
  /** Plain data for the canvas's `card`, which is redrawn only when something in it has changed. */
  data: Data;
  isSelected?: boolean;
  /** True if the node can't be moved or connected. */
  isFixed?: boolean;
}

export interface GraphEdge {
  id: string;
  source: string;
  target: string;
  /** What screen readers say, such as "From Welcome to Wait for a reply". */
  name: string;
  label?: string;
  /** A colour token, such as `var(--accent)`. */
  color: string;
  labelColor?: string;
  hasArrow?: boolean;
  isDashed?: boolean;
  isMoving?: boolean;
  isSelected?: boolean;
}

export type DrawnNode<Data extends object> = Node<Data & Record<string, unknown>, 'card'>;

export const drawnNode = <Data extends object>(node: GraphNode<Data>): DrawnNode<Data> => ({
  id: node.id,
  type: 'card',
  position: node.position,
  data: node.data as Data & Record<string, unknown>,
  selected: !!node.isSelected,
  focusable: false,
  ...(node.isFixed && { draggable: false, connectable: false }),
});

export const drawnEdge = (edge: GraphEdge): Edge => ({
  id: edge.id,
  source: edge.source,
  target: edge.target,
  type: 'smoothstep',
  ariaLabel: edge.name,
  ariaRole: 'button',
  label: edge.label,
  labelStyle: { fill: edge.labelColor ?? 'var(--text)' },
  labelBgPadding: [6, 3],
  labelBgBorderRadius: 6,
  selected: !!edge.isSelected,
  animated: !!edge.isMoving,
  interactionWidth: 24,
  style: { stroke: edge.color, ...(edge.isDashed && { strokeDasharray: '5 5' }) },
  ...(edge.hasArrow && { markerEnd: { type: MarkerType.ArrowClosed, color: edge.color } }),
});

/** The new list, with the old object for each unchanged element, so that only changed ones are redrawn. */
export function keepSame<Element extends { id: string }>(before: Element[], now: Element[]): Element[] {
  const known = new Map(before.map((one) => [one.id, one]));
  return now.map((one) => {
    const old = known.get(one.id);
    return old && isWithin(one, old) ? old : { ...old, ...one };
  });
}

/** Compares only the fields of `now`: the old element also holds what the canvas has measured. */
const isWithin = <Element extends object>(now: Element, old: Element) =>
  (Object.keys(now) as (keyof Element)[]).every((key) => isEqual(now[key], old[key]));
