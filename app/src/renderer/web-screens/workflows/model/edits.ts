// The edits that the owner can make to the steps. Each returns a new graph and leaves the old one as it was.
import { asList, asRecord, asText } from '../../../screens/host/index.ts';
import type { Translate } from '../words.ts';
import {
  defaultNodeData,
  hasSocialNodes,
  isSocialType,
  isTimeout,
  newElementId,
  nodeDisplayLabel,
  normalizeNodeType,
  type Data,
  type JourneyCondition,
  type JourneyEdge,
  type JourneyGraph,
  type JourneyNode,
  type Point,
} from './graph.ts';

/** A new graph, and what is selected in it. */
export interface Edit {
  graph: JourneyGraph;
  node?: string;
  edge?: string;
}

const at = ({ x, y }: Point, dx: number, dy = 0): Point => ({ x: Math.round(x + dx), y: Math.round(y + dy) });

const newNode = (
  type: string,
  position: Point,
  tx: Translate,
  data = defaultNodeData(type),
): JourneyNode => ({
  ...{ id: newElementId(type), type, label: tx(`workflow.node.${type}`), position: at(position, 0), data },
});
const newEdge = (
  source: string,
  target: string,
  label = '',
  condition: JourneyCondition = {},
): JourneyEdge => ({
  ...{ id: newElementId('edge'), source, target, label, condition },
});

/**
 * The condition of a new connection. Connections that leave a split, which divides the contacts, begin with equal
 * shares.
 */
const firstCondition = (source: JourneyNode | undefined): JourneyCondition =>
  source && normalizeNodeType(source.type) === 'split' ? { weight: 1 } : {};

/**
 * Adds a step. If `from` is given, the new step is inserted between that step and the next one. But behind a step that
 * checks a condition, or if the new step ends the journey, it becomes a further branch, whose condition the owner sets.
 */
export function addNode(
  graph: JourneyGraph,
  type: string,
  position: Point,
  from: string,
  tx: Translate,
): Edit {
  const node = newNode(type, position, tx);
  const source = graph.nodes.find(({ id }) => id === from);
  const sourceType = source && normalizeNodeType(source.type);
  const isBranch = sourceType === 'condition' || type === 'end';
  const edges =
    !source || sourceType === 'end'
      ? graph.edges
      : isBranch
        ? [...graph.edges, newEdge(source.id, node.id, '', firstCondition(source))]
        : insertBehind(graph, source, [node.id, node.id]);
  return { graph: { ...graph, nodes: [...graph.nodes, node], edges }, node: node.id };
}

/** A free place to the right of a step, below the steps that are already there. */
export function placeBeside({ nodes }: JourneyGraph, id: string): Point | undefined {
  const from = nodes.find((one) => one.id === id)?.position;
  if (!from) return undefined;
  const place = at(from, 380);
  const isTaken = () =>
    nodes.some(({ position: { x, y } }) => Math.abs(x - place.x) < 300 && Math.abs(y - place.y) < 190);
  while (isTaken()) place.y += 200;
  return place;
}

export function connect(graph: JourneyGraph, source: string, target: string): Edit | undefined {
  const from = graph.nodes.find(({ id }) => id === source);
  const isThere = graph.edges.some((edge) => edge.source === source && edge.target === target);
  if (!from || source === target || isThere || normalizeNodeType(from.type) === 'end') return undefined;
  const edge = newEdge(source, target, '', firstCondition(from));
  return { graph: { ...graph, edges: [...graph.edges, edge] }, edge: edge.id };
}

export function duplicateNode(graph: JourneyGraph, id: string, tx: Translate): Edit | undefined {
  const node = graph.nodes.find((one) => one.id === id);
  if (!node) return undefined;
  const type = normalizeNodeType(node.type);
  const { analytics: _, ...own } = node;
  const copy: JourneyNode = {
    ...own,
    id: newElementId(type),
    type,
    label: tx('workflow.copyOf', { label: nodeDisplayLabel(node, tx) }),
    position: at(node.position, 340, 40),
    data: structuredClone(node.data),
  };
  return { graph: { ...graph, nodes: [...graph.nodes, copy] }, node: copy.id };
}

export const deleteNode = (graph: JourneyGraph, id: string): Edit => ({
  graph: {
    ...graph,
    nodes: graph.nodes.filter((node) => node.id !== id),
    edges: graph.edges.filter(({ source, target }) => source !== id && target !== id),
  },
});

export const deleteEdge = (graph: JourneyGraph, id: string): Edit => ({
  graph: { ...graph, edges: graph.edges.filter((edge) => edge.id !== id) },
});

export function deleteSelected(
  graph: JourneyGraph,
  { node, edge }: Pick<Edit, 'node' | 'edge'>,
): Edit | undefined {
  if (graph.nodes.some(({ id }) => id === node)) return deleteNode(graph, node!);
  return graph.edges.some(({ id }) => id === edge) ? deleteEdge(graph, edge!) : undefined;
}

/** Puts a step in the middle of a connection. The first half keeps the condition. */
export function insertNodeOnEdge(
  graph: JourneyGraph,
  id: string,
  type: string,
  tx: Translate,
): Edit | undefined {
  const edge = graph.edges.find((one) => one.id === id);
  const [from, to] = [edge?.source, edge?.target].map((end) => graph.nodes.find((one) => one.id === end));
  if (!edge || !from || !to) return undefined;
  const [one, other] = [from.position, to.position];
  const node = newNode(type, { x: (one.x + other.x) / 2, y: (one.y + other.y) / 2 }, tx);
  const rest = type === 'end' ? [] : [newEdge(node.id, to.id, '', firstCondition(node))];
  const edges = graph.edges.flatMap((own) => (own === edge ? [{ ...own, target: node.id }, ...rest] : [own]));
  return { graph: { ...graph, nodes: [...graph.nodes, node], edges }, node: node.id };
}

export const patchNode = (graph: JourneyGraph, id: string, patch: Partial<JourneyNode>): JourneyGraph => ({
  ...graph,
  nodes: graph.nodes.map((node) => (node.id === id ? { ...node, ...patch } : node)),
});

/** Changes only the settings in `patch`. Settings that are undefined there are removed. */
export function patchNodeData(graph: JourneyGraph, id: string, patch: Data): JourneyGraph {
  const data = { ...graph.nodes.find((node) => node.id === id)?.data, ...patch };
  for (const key of Object.keys(patch)) if (patch[key] === undefined) delete data[key];
  return patchNode(graph, id, { data });
}

export const patchEdge = (graph: JourneyGraph, id: string, patch: Partial<JourneyEdge>): JourneyGraph => ({
  ...graph,
  edges: graph.edges.map((edge) => (edge.id === id ? { ...edge, ...patch } : edge)),
});

/** Changes a step's kind and keeps its settings. To or from a step on Instagram or Facebook, only the text is kept. */
export function changeType(node: JourneyNode, type: string, tx: Translate): Partial<JourneyNode> {
  const data = defaultNodeData(type);
  const body = asText(node.data.body);
  const isSocial = isSocialType(normalizeNodeType(node.type)) || isSocialType(type);
  return {
    type,
    label: tx(`workflow.node.${type}`),
    data: isSocial ? { ...data, ...(body && { body }) } : { ...data, ...node.data },
  };
}

export type QuickEdit = 'reply_branch' | 'reminder';

/** The connection that is taken if no condition holds. A second connection without a condition would never be taken. */
const defaultConnection = ({ edges }: JourneyGraph, { id }: JourneyNode) =>
  edges.find(
    ({ source, condition: { type, weight } = {} }) =>
      source === id && !weight && (!type || type === 'default'),
  );

/** Connects new steps, from `first` to `last`, behind the step `anchor`, or before it if the anchor is an end step. */
function insertBehind(graph: JourneyGraph, anchor: JourneyNode, [first, last]: [string, string], label = '') {
  const isEnd = normalizeNodeType(anchor.type) === 'end';
  const way = isEnd
    ? graph.edges.find(({ target }) => target === anchor.id)
    : defaultConnection(graph, anchor);
  if (!way)
    return isEnd ? graph.edges : [...graph.edges, newEdge(anchor.id, first, label, firstCondition(anchor))];
  return graph.edges.flatMap((own) =>
    own === way ? [{ ...own, target: first }, newEdge(last, own.target)] : [own],
  );
}

/** The step that waits for a reply: the anchor itself, or the one right behind it. */
function waitBehind(graph: JourneyGraph, anchor: JourneyNode): JourneyNode | undefined {
  const next = defaultConnection(graph, anchor)?.target;
  const isWait = ({ type }: JourneyNode) => normalizeNodeType(type) === 'wait_reply';
  return isWait(anchor) ? anchor : graph.nodes.find((node) => node.id === next && isWait(node));
}

const timeoutConnection = ({ edges }: JourneyGraph, { id }: JourneyNode) =>
  edges.find((edge) => edge.source === id && isTimeout(edge));

function messageAtTimeout(graph: JourneyGraph, wait: JourneyNode): JourneyNode | undefined {
  const next = timeoutConnection(graph, wait)?.target;
  return graph.nodes.find(({ id, type }) => id === next && MESSAGES.includes(normalizeNodeType(type)));
}

const MESSAGES = ['whatsapp_template', 'whatsapp_message', 'social_message', 'email', 'sms'];
const HOURS_TO_ANSWER = 2;

/** Adds several steps at once, behind the selected step or the last one, so that contacts reach them. */
export function quickEdit(
  graph: JourneyGraph,
  kind: QuickEdit,
  selected: string,
  tx: Translate,
): Edit | undefined {
  const anchor = graph.nodes.find(({ id }) => id === selected) ?? graph.nodes.at(-1);
  if (!anchor) return undefined;
  const message = hasSocialNodes(graph) ? 'social_message' : 'whatsapp_message';
  const known = waitBehind(graph, anchor);
  if (kind === 'reminder') {
    // if the wait already has a reminder, the new one follows that reminder instead of going out with it
    const earlier = known && messageAtTimeout(graph, known);
    const before = earlier ?? anchor;
    const reminder = {
      ...newNode(message, at(before.position, 720, 150), tx, {
        body: tx('workflow.assistant.reminderBody'),
        buttons: [],
      }),
      label: tx('workflow.assistant.reminderNode'),
    };
    if (known && !earlier) return remindedAfter(graph, known, reminder);
    const hours = { amount: HOURS_TO_ANSWER, unit: 'hours' };
    const wait = newNode('delay', at(before.position, 360, 150), tx, hours);
    const edges = [...insertBehind(graph, before, [wait.id, reminder.id]), newEdge(wait.id, reminder.id)];
    return grown(graph, [wait, reminder], edges);
  }
  const from = anchor.position;
  const wait = known ?? newNode('wait_reply', at(from, 360), tx, {});
  const condition = newNode('condition', at(from, 720, -90), tx, {});
  const body = tx('workflow.assistant.messageBody');
  const reply = newNode(message, at(from, 1080, -90), tx, { body, buttons: [] });
  return grown(
    graph,
    [...(known ? [] : [wait]), condition, reply],
    [
      ...(known ? graph.edges : insertBehind(graph, anchor, [wait.id, wait.id], tx('workflow.edge.sent'))),
      newEdge(wait.id, condition.id, '', { type: 'contains_any', values: ['yes', 'כן'] }),
      newEdge(condition.id, reply.id, '', { type: 'default' }),
    ],
  );
}

/** Adds a reminder for contacts who haven't replied in time. What followed the timeout then follows the reminder. */
function remindedAfter(graph: JourneyGraph, wait: JourneyNode, reminder: JourneyNode): Edit {
  const minutes = Number(wait.data.timeout_minutes) || HOURS_TO_ANSWER * 60;
  const later = timeoutConnection(graph, wait);
  const edges = [
    ...graph.edges.filter((edge) => edge !== later),
    newEdge(wait.id, reminder.id, '', { type: 'event', value: 'timeout' }),
    ...(later ? [newEdge(reminder.id, later.target)] : []),
  ];
  const timed = patchNode(graph, wait.id, { data: { ...wait.data, timeout_minutes: minutes } });
  return grown(timed, [reminder], edges);
}

const grown = (graph: JourneyGraph, nodes: JourneyNode[], edges: JourneyEdge[]): Edit => ({
  graph: { ...graph, nodes: [...graph.nodes, ...nodes], edges },
  node: nodes.at(-1)!.id,
});

/** The reply buttons that a contact may have pressed before this step. */
export function upstreamButtonTitles({ nodes, edges }: JourneyGraph, from: string): string[] {
  const seen = new Set<string>();
  const titles = new Set<string>();
  const next = [from];
  for (let id = next.shift(); id !== undefined; id = next.shift()) {
    if (seen.has(id)) continue;
    seen.add(id);
    const node = nodes.find((one) => one.id === id);
    if (node?.type !== 'social_message') {
      next.push(...edges.filter(({ target }) => target === id).map(({ source }) => source));
      continue;
    }
    for (const one of asList(node.data.buttons)) {
      const { type, title } = asRecord(one);
      if (type !== 'url' && asText(title)) titles.add(asText(title));
    }
  }
  return [...titles];
}
