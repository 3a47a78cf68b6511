// The graph that the builder edits: steps, their connections, and how a stored graph is repaired.
import { asList, asRecord, asText } from '../../../screens/host/index.ts';
import type { Translate } from '../words.ts';
import { ADVANCED_TYPES, advancedStepDefaults, isAdvancedType } from './advanced-steps.ts';

export type Data = Record<string, unknown>;

export interface Point {
  x: number;
  y: number;
}

export interface JourneyNode {
  id: string;
  type: string;
  label: string;
  /** The upper left corner of the step's card. Right-to-left languages mirror it on the canvas. */
  position: Point;
  data: Data;
  analytics?: unknown;
}

/** An empty condition always holds. Connections that leave a split have only a `weight`. */
export interface JourneyCondition {
  type?: string;
  value?: string;
  values?: string[];
  field?: string;
  operator?: string;
  rules?: JourneyCondition[];
  weight?: number;
  /** `text` and `button_id` occur only in older records. */
  text?: string;
  button_id?: string;
}

export interface JourneyEdge {
  id: string;
  source: string;
  target: string;
  label: string;
  condition: JourneyCondition;
  analytics?: unknown;
}

export interface JourneyGraph {
  nodes: JourneyNode[];
  edges: JourneyEdge[];
  analytics: Data;
  version: number;
}

const SOCIAL_NODE_TYPES = ['social_message', 'social_follow', 'contact_detail'] as const;

const PLAIN_TYPES = [
  ...(['whatsapp_template', 'whatsapp_message', 'email', 'sms', 'wait_reply', 'wait_event'] as const),
  ...(['condition', 'delay', 'tag', 'set_field', 'split', 'subflow', 'end'] as const),
] as const;

/** Kinds of steps that can be added, in the order offered. The kind `start` can't be added. */
export const JOURNEY_NODE_TYPES = [...SOCIAL_NODE_TYPES, ...ADVANCED_TYPES, ...PLAIN_TYPES] as const;

const CARD_WIDTH = 286;
const CARD_HEIGHT = 152;

const ALIASES: Record<string, string> = {
  template: 'whatsapp_template',
  whatsapp: 'whatsapp_template',
  wait: 'wait_reply',
  reply_wait: 'wait_reply',
  message: 'whatsapp_message',
  text_message: 'whatsapp_message',
  whatsapp_text: 'whatsapp_message',
  branch: 'condition',
  filter: 'condition',
  finish: 'end',
};

export function normalizeNodeType(type: unknown): string {
  const written = asText(type).trim().toLowerCase();
  return (Object.hasOwn(ALIASES, written) && ALIASES[written]) || written || 'whatsapp_message';
}

/** The step's own name, else the name of its kind. */
export function nodeDisplayLabel(
  { type, label }: { type?: unknown; label?: unknown },
  tx: Translate,
): string {
  const kind = normalizeNodeType(type);
  const own = asText(label).trim();
  return !own || own.startsWith('workflow.node.') || own === kind || own === type
    ? tx(`workflow.node.${kind}`)
    : own;
}

const DEFAULTS: Record<string, Data> = {
  social_message: { body: '', buttons: [] },
  contact_detail: { detail: 'email', country_code: '972' },
  whatsapp_template: { template_name: '', template_language: 'he', template_params: [] },
  whatsapp_message: { body: '', buttons: [] },
  email: { subject: '', body: '' },
  sms: { body_text: '', sms_options: {} },
  wait_reply: { timeout_minutes: 0 },
  wait_event: { events: ['delivered'], timeout_minutes: 60 },
  delay: { amount: 5, unit: 'minutes' },
  tag: { tag: '', operation: 'add' },
  set_field: { field: '', value: '', from_reply: false },
  subflow: { workflow_id: '' },
};

export function defaultNodeData(type: string): Data {
  if (isAdvancedType(type)) return advancedStepDefaults(type);
  const kind = normalizeNodeType(type);
  return Object.hasOwn(DEFAULTS, kind) ? structuredClone(DEFAULTS[kind]!) : {};
}

export const isSocialType = (type: unknown) => (SOCIAL_NODE_TYPES as readonly unknown[]).includes(type);
export const hasSocialNodes = ({ nodes }: { nodes: { type: string }[] }) =>
  nodes.some(({ type }) => isSocialType(type));

/** Reads whatever graph the platform has stored. The graph may have faults, which `normalizeJourneyGraph` repairs. */
export function journeyGraphOf(journey: { graph?: unknown } | undefined): JourneyGraph {
  const { nodes, edges, analytics, version, ...others } = asRecord(journey?.graph);
  return {
    ...others,
    nodes: asList(nodes) as JourneyNode[],
    edges: asList(edges) as JourneyEdge[],
    analytics: asRecord(analytics),
    version: typeof version === 'number' ? version : 1,
  };
}

export function newElementId(prefix: string): string {
  const random = Math.random().toString(36).slice(2, 7).padEnd(5, '0');
  return `${prefix}_${Date.now().toString(36)}_${random}`;
}

function uniqueId(base: string, used: Set<string>): string {
  let id = base;
  for (let at = 2; used.has(id); at++) id = `${base}_${at}`;
  used.add(id);
  return id;
}

const isRecord = (value: unknown): value is Data =>
  typeof value === 'object' && value !== null && !Array.isArray(value);

/** Repairs a stored graph. A faultless graph is returned as it is; a graph without steps gets the usual first steps. */
export function normalizeJourneyGraph(graph: JourneyGraph, tx: Translate): JourneyGraph {
  const used = new Set<string>();
  const idOf = new Map<string, string>();
  const nodes = (graph.nodes as unknown[]).filter(isRecord).map((stored, at): JourneyNode => {
    const type = normalizeNodeType(stored.type);
    const id = uniqueId(asText(stored.id).trim() || `${type}_${at + 1}`, used);
    idOf.set(asText(stored.id), id);
    return {
      ...stored,
      id,
      type,
      label: nodeDisplayLabel({ ...stored, type }, tx),
      position: readPosition(stored.position, at),
      data: isRecord(stored.data) ? stored.data : defaultNodeData(type),
    };
  });
  if (!nodes.length) return { ...graph, ...usualBeginning(tx), version: 1 };

  const usedByEdges = new Set<string>();
  const ids = new Set(nodes.map(({ id }) => id));
  const edges = (graph.edges as unknown[])
    .filter(isRecord)
    .map((stored, at): JourneyEdge => {
      const [source, target, label] = [stored.source, stored.target, stored.label].map(asText);
      return {
        ...stored,
        id: uniqueId(asText(stored.id).trim() || `edge_${at + 1}`, usedByEdges),
        source: idOf.get(source!) ?? source!,
        target: idOf.get(target!) ?? target!,
        label: label!.startsWith('workflow.edge.') ? '' : label!,
        condition: isRecord(stored.condition) ? stored.condition : {},
      };
    })
    .filter(({ source, target }) => ids.has(source) && ids.has(target));
  const sound = { ...graph, nodes, edges, version: 1 };
  return sameJourneyGraph(sound, graph) ? graph : sound;
}

function readPosition(stored: unknown, at: number): Point {
  const row = { x: 120 + at * 320, y: 180 + (at % 3) * 160 };
  if (!isRecord(stored)) return row;
  const read = (value: unknown, usual: number) => {
    const number = Math.round(Number(value ?? 0));
    return Number.isFinite(number) ? number : usual;
  };
  return { ...stored, x: read(stored.x, row.x), y: read(stored.y, row.y) };
}

function usualBeginning(tx: Translate): Pick<JourneyGraph, 'nodes' | 'edges'> {
  const node = (id: string, type: string, x: number, data = defaultNodeData(type)) => ({
    ...{ id, type, data, label: tx(`workflow.node.${type}`), position: { x, y: 220 } },
  });
  const edge = (id: string, source: string, target: string, label: string, condition = {}) => ({
    ...{ id, source, target, label, condition },
  });
  return {
    nodes: [
      node('first_template', 'whatsapp_template', 120),
      node('wait_reply', 'wait_reply', 500),
      node('fallback_message', 'whatsapp_message', 880, {
        body: tx('workflow.assistant.messageBody'),
        buttons: [],
      }),
      node('end', 'end', 1240),
    ],
    edges: [
      edge('e_template_wait', 'first_template', 'wait_reply', tx('workflow.edge.sent')),
      edge('e_wait_message', 'wait_reply', 'fallback_message', tx('workflow.edge.default'), {
        type: 'default',
      }),
      edge('e_message_end', 'fallback_message', 'end', tx('workflow.done')),
    ],
  };
}

/** The label of a connection that has none of its own, made from its condition. */
export function edgeConditionLabel(condition: JourneyCondition | undefined, tx: Translate): string {
  const { type, weight, value = '', values, field, operator, rules, text, button_id } = condition ?? {};
  if (weight) return String(weight);
  switch (type) {
    case undefined:
    case '':
      return '';
    case 'all':
    case 'any_of':
      return `${tx(type === 'all' ? 'workflow.rulesAll' : 'workflow.rulesAny')} · ${rules?.length ?? 0}`;
    case 'field':
      return `${field ?? ''} ${operator || '='} ${value}`;
    case 'tag':
      return `${tx('workflow.node.tag')}: ${value}`;
    case 'event':
      return tx(`workflow.event.${value}`);
    case 'default':
      return tx('workflow.edge.default');
    case 'contains_any':
      return `${tx('workflow.edge.any')}: ${asList(values).join(', ')}`;
    case 'button':
      return `${tx('workflow.edge.button')}: ${value || (button_id ?? '')}`;
    case 'exact':
    case 'regex':
      return `${tx(`workflow.edge.${type}`)}: ${value}`;
    default:
      return `${tx('workflow.edge.contains')}: ${value || (text ?? '')}`;
  }
}

/** Whether a connection is taken when a wait runs out. A wait without a limit never runs out. */
export const isTimeout = ({ condition }: JourneyEdge) =>
  condition?.type === 'event' && condition.value === 'timeout';

export const entryTemplateNode = (journey: { graph: JourneyGraph }) =>
  journey.graph.nodes.find(({ type }) => normalizeNodeType(type) === 'whatsapp_template');

/** Arranges the steps in columns. Only positions change. */
export function layoutJourney(graph: JourneyGraph, measured: Map<string, number> = new Map()): JourneyGraph {
  const { nodes, edges } = graph;
  const levels = levelsOf(nodes, edges);
  let last = Math.max(-1, ...levels.values());
  const heights = new Map<number, number>();
  return {
    ...graph,
    nodes: nodes.map((node) => {
      const level = levels.get(node.id) ?? ++last;
      const above = heights.get(level) ?? 0;
      heights.set(level, above + (measured.get(node.id) ?? CARD_HEIGHT) + 48);
      return { ...node, position: { x: 120 + level * 360, y: Math.round(130 + above) } };
    }),
  };
}

/** The column of each step: the longest way to it from a first step. Connections that lead back are ignored. */
function levelsOf(nodes: JourneyNode[], edges: JourneyEdge[]): Map<string, number> {
  const next = new Map(nodes.map(({ id }) => [id, [] as string[]]));
  const entered = new Set<string>();
  for (const { source, target } of edges) {
    if (!next.has(source) || !next.has(target)) continue;
    next.get(source)!.push(target);
    entered.add(target);
  }
  const isTemplate = ({ type }: JourneyNode) => normalizeNodeType(type) === 'whatsapp_template';
  const roots = [
    ...nodes.filter(isTemplate),
    ...nodes.filter((node) => !isTemplate(node) && !entered.has(node.id)),
  ];
  if (!roots.length) roots.push(...nodes.slice(0, 1));

  const state = new Map<string, 'on the way' | 'done'>();
  const backwards: string[] = []; // each step comes after all steps that follow it in the journey
  const forwards = new Map<string, string[]>();
  const visit = (id: string) => {
    state.set(id, 'on the way');
    const followers = next.get(id)!.filter((target) => state.get(target) !== 'on the way');
    for (const target of followers) if (!state.has(target)) visit(target);
    forwards.set(id, followers);
    state.set(id, 'done');
    backwards.push(id);
  };
  for (const { id } of roots) if (!state.has(id)) visit(id);

  const levels = new Map(roots.map(({ id }) => [id, 0]));
  for (const id of backwards.reverse())
    for (const target of forwards.get(id)!)
      levels.set(target, Math.max(levels.get(target) ?? 0, levels.get(id)! + 1));
  return levels;
}

/** Mirrors a position on the canvas for right-to-left languages. The same function mirrors it back. */
export const mirrorForCanvas = ({ x, y }: Point, dir = 'ltr'): Point =>
  dir === 'rtl' ? { x: -x - CARD_WIDTH, y } : { x, y };

export const sameJourneyGraph = (one: JourneyGraph, other: JourneyGraph): boolean =>
  JSON.stringify([one.nodes, one.edges]) === JSON.stringify([other.nodes, other.edges]);
