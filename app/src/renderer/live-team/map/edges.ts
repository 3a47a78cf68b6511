// The lines ("edges") between the cards of the map: which ones there are, their course, and how work lights them.
import { shape } from '../../shared/svg-shape.ts';
import type { MissionDelegation, PassiveDelegation } from '../live-model/mission-records.ts';
import { isWorkingSt } from '../live-model/status-names.ts';
import { statusOf } from '../live-model/statuses.ts';
import { agentKey, S, type NodeKey } from '../live-model/store.ts';
import { RM } from '../page/environment.ts';
import { F } from '../words/language.ts';
import {
  bundle,
  elbow,
  gutterArc,
  inPt,
  loopArc,
  outPt,
  polyPrep,
  sCurve,
  type Curve,
  type Poly,
} from './curves.ts';
import { NODES, TREE, V, type MapNode } from './map-state.ts';
import { walkTree, type TreeNode } from './tree.ts';

type HandOff = MissionDelegation | PassiveDelegation;
type EdgeState = 'idle' | 'live' | 'queued' | 'hot' | 'cmd' | 'done' | 'fail';

interface EdgePlan {
  key: string;
  from: NodeKey;
  to: NodeKey;
  kind: 'tree' | 'fold' | 'eph' | 'deleg' | 'cmd';
  /** True if the edge leads to a compact card. */
  weak?: boolean;
  ctx?: boolean;
  del?: HandOff;
}

export interface Edge extends EdgePlan {
  g: SVGGElement;
  base: SVGPathElement;
  glow?: SVGPathElement;
  hot?: SVGPathElement;
  flow?: SVGPathElement;
  grad?: SVGLinearGradientElement;
  /** The edge's curve; missing while one of the edge's two cards isn't on the map. */
  P?: Poly;
  d: string;
  state: EdgeState;
  cls: string;
  /** Shifts the edge's pulse by a random amount, so that edges don't pulse in step. */
  phase: number;
}

export const EDGES = new Map<string, Edge>();
/**
 * Maps the key of an edge to the work that an agent has handed to the agent directly below. The edge shows this work.
 */
const TREE_DEL = new Map<string, HandOff>();
/** Edges of the tree along which a command goes from the owner to its agent. */
const CMD_EDGES = new Set<string>();
let gradSeq = 0;

const DONE_SHOWS = 7000;
const FAIL_SHOWS = 9000;

const treeKey = (from: NodeKey, to: NodeKey) => `t:${from}>${to}`;

function activeMateDels(): HandOff[] {
  const own = [...S.missions.values()].flatMap(({ dels }) =>
    [...dels.values()].filter(({ targetId, materialized, gone }) => targetId && materialized && !gone),
  );
  return [...own, ...S.passive.mates, ...S.passive.fading.filter(({ targetId }) => targetId)];
}

export function edgeList(tree: TreeNode): EdgePlan[] {
  TREE_DEL.clear();
  CMD_EDGES.clear();
  const keep = new Set<NodeKey>();
  const edges: EdgePlan[] = [];
  walkTree(tree, ({ key, kind, compact, ctx }, parent) => {
    keep.add(key);
    if (!parent || kind === 'foldx') return;
    const own = kind === 'fold' || kind === 'eph' ? kind : 'tree';
    edges.push({ key: treeKey(parent.key, key), from: parent.key, to: key, kind: own, weak: compact, ctx });
  });
  for (const del of activeMateDels()) {
    const [from, to] = [agentKey(del.parentId), agentKey(del.targetId)];
    if (from === to || !keep.has(from) || !keep.has(to)) continue;
    if (TREE.parent.get(to) === from) TREE_DEL.set(treeKey(from, to), del);
    else edges.push({ key: `d:${del.id}`, from, to, kind: 'deleg', del });
  }
  for (const { id, agentId, finished } of S.missions.values()) {
    const to = agentKey(agentId);
    if (finished || !keep.has(to)) continue;
    if (V.mode === 'canvas' && TREE.parent.get(to) !== 'owner') {
      edges.push({ key: `c:${id}`, from: 'owner', to, kind: 'cmd' });
      continue;
    }
    for (let key = to, above; (above = TREE.parent.get(key)); key = above) CMD_EDGES.add(treeKey(above, key));
  }
  return edges;
}

export function reconcileEdges(layer: SVGElement, plans: EdgePlan[]) {
  const wanted = new Set(plans.map(({ key }) => key));
  for (const [key, edge] of EDGES) {
    if (wanted.has(key)) continue;
    edge.g.remove();
    edge.grad?.remove();
    EDGES.delete(key);
  }
  for (const plan of plans) {
    const known = EDGES.get(plan.key);
    if (known) {
      Object.assign(known, { del: undefined, ...plan, cls: '' });
      continue;
    }
    const base = shape('path', { class: 'e-base' });
    const g = shape('g');
    g.append(base);
    layer.append(g);
    EDGES.set(plan.key, { ...plan, g, base, d: '', state: 'idle', cls: '', phase: Math.random() });
  }
}

/** How far from the middle of its card an edge starts. Several edges of the same card start a little apart. */
function spread({ h }: MapNode, child: NodeKey): number {
  const { at, of } = TREE.kidIdx.get(child) ?? { at: 0, of: 1 };
  return of > 1 ? (at - (of - 1) / 2) * Math.min(5, (h - 28) / (of - 1)) : 0;
}

function geo({ from, to, kind }: Edge): Curve | undefined {
  const [a, b] = [NODES.get(from), NODES.get(to)];
  if (!a || !b) return undefined;
  if (V.mode === 'scroll') return kind === 'deleg' ? gutterArc(a, b, F) : elbow(a, b, a.kind === 'owner', F);
  const start = outPt(a, F);
  const end = inPt(b, F);
  if (kind === 'deleg') {
    return (end.x - start.x) * F > 60 ? sCurve(start, end, F) : loopArc(start, outPt(b, F), F);
  }
  if (kind !== 'cmd') start.y += spread(a, to);
  return kind === 'fold' ? bundle(start, end, F) : sCurve(start, end, F);
}

const layersOf = ({ base, glow, hot, flow }: Edge) => [base, glow, hot, flow].flatMap((path) => path ?? []);

export function updEdgeGeo(edge: Edge) {
  const curve = geo(edge);
  const d = curve?.d ?? '';
  if (d === edge.d) return;
  edge.d = d;
  for (const path of layersOf(edge)) path.setAttribute('d', d);
  edge.P = curve && polyPrep(curve.pts);
  setGrad(edge);
}

function setGrad({ grad, P }: Edge) {
  const [first, last] = [P?.pts[0], P?.pts.at(-1)];
  if (!grad || !first || !last) return;
  const ends = { x1: first.x, y1: first.y, x2: last.x, y2: last.y };
  for (const [name, value] of Object.entries(ends)) grad.setAttribute(name, value.toFixed(1));
}

function delVisual(del: HandOff | undefined): EdgeState {
  if (!del) return 'idle';
  const age = Date.now() - del.doneAt;
  switch (del.status) {
    case 'queued':
    case 'input':
      return 'queued';
    case 'running':
      return 'hot';
    case 'done':
      return age < DONE_SHOWS ? 'done' : 'idle';
    default:
      return age < FAIL_SHOWS ? 'fail' : 'idle';
  }
}

function edgeStateFor({ key, kind, to, del }: Edge): EdgeState {
  if (kind === 'cmd') return 'cmd';
  if (kind === 'deleg') return delVisual(del);
  if (kind === 'eph') return delVisual(S.ephByKey.get(to));
  if (kind === 'fold') return 'idle';
  const handedOn = delVisual(TREE_DEL.get(key));
  if (handedOn !== 'idle') return handedOn;
  if (CMD_EDGES.has(key)) return 'cmd';
  return isWorkingSt(statusOf(to)) ? 'live' : 'idle';
}

export function applyEdgeState(edge: Edge, defs: SVGElement) {
  const state = edgeStateFor(edge);
  const cls = ['e', `st-${state}`, edge.weak && 'weak', edge.ctx && 'ctx'].filter(Boolean).join(' ');
  // a dotted line shows the flow only if the owner wants reduced motion; otherwise moving dots do
  const wantsFlow = RM.on && ['live', 'hot', 'cmd'].includes(state);
  if (cls === edge.cls && wantsFlow === Boolean(edge.flow)) return;
  Object.assign(edge, { state, cls });
  edge.g.setAttribute('class', cls);

  const isHot = ['hot', 'cmd', 'done', 'fail'].includes(state);
  const wanted = { glow: isHot, hot: isHot, flow: wantsFlow };
  for (const name of ['glow', 'hot', 'flow'] as const) {
    if (!wanted[name]) {
      edge[name]?.remove();
      delete edge[name];
    } else if (!edge[name]) {
      edge[name] = edge.g.appendChild(shape('path', { class: `e-${name}`, d: edge.d }));
    }
  }
  if (!isHot) return;
  const isGraded = state === 'hot' || state === 'cmd';
  if (isGraded && !edge.grad) {
    const id = `eg${++gradSeq}`;
    edge.grad = defs.appendChild(shape('linearGradient', { id, gradientUnits: 'userSpaceOnUse' }));
    edge.grad.append(shape('stop', { offset: 0 }), shape('stop', { offset: 1 }));
    setGrad(edge);
  }
  edge.grad?.setAttribute('class', `eg-${state}`);
  const stroke = isGraded ? `url(#${edge.grad!.id})` : '';
  edge.glow!.style.stroke = edge.hot!.style.stroke = stroke;
  edge.g.parentNode!.append(edge.g); // draws this edge above the others
}

/** The curve along which handed-on work is shown. */
export const delPoly = ({ id, parentId, key }: HandOff): Poly | undefined =>
  (EDGES.get(`d:${id}`) ?? EDGES.get(treeKey(agentKey(parentId), key)))?.P;

/** The whole path through the tree from the owner to a card. */
export function pathTo(key: NodeKey): Poly | undefined {
  const parts = [];
  for (let at = key, above; (above = TREE.parent.get(at)); at = above) {
    const pts = EDGES.get(treeKey(above, at))?.P?.pts;
    if (!pts) return undefined;
    parts.unshift(...pts);
  }
  return parts.length > 1 ? polyPrep(parts) : undefined;
}
