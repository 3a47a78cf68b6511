// The map view: who reports to whom. The lines between the cards also show all work.
import './map.css';
import { $ } from '../../shared/element.ts';
import { shape } from '../../shared/svg-shape.ts';
import { facesChanged } from '../card-parts/faces.ts';
import type { View } from '../chrome/views.ts';
import { userMoved } from '../chrome/zoom.ts';
import { allChanged, edgesChanged, nodeChanged, showMotion, type Motion } from '../live-model/board.ts';
import { matcher } from '../live-model/matching.ts';
import { agentKey, S } from '../live-model/store.ts';
import { RM } from '../page/environment.ts';
import { clamp } from '../page/text.ts';
import { RTL } from '../words/language.ts';
import { applyEdgeState, delPoly, edgeList, EDGES, pathTo, reconcileEdges, updEdgeGeo } from './edges.ts';
import { bindInput, type Opened } from './input.ts';
import { layoutCanvas, layoutScroll } from './layout.ts';
import { cancelFrame, dirty, drawFramesWith, ease, kick, NODES, TREE, TWEEN, V } from './map-state.ts';
import {
  applyPos,
  buildCard,
  createNode,
  drawNodesIn,
  dropNode,
  flash,
  paintNode,
  popChip,
  removeNode,
  sizeNode,
} from './nodes.ts';
import { clearParticles, drawParticlesIn, dropPulses, pulseAlong, stepParticles } from './particles.ts';
import { buildTree, walkTree, type TreeNode } from './tree.ts';
import {
  animateView,
  applyView,
  coveredWidth,
  ensureVisible,
  fitView,
  focusSubtree,
  followMission,
  onViewMoved,
  refit,
  scaled,
  stepView,
  topInset,
  vpSize,
  zoomScroll,
} from './view.ts';

interface Surroundings {
  open(agentId: string, how: Opened): void;
  /** Called when the cards have moved on the screen. */
  moved(): void;
  isNarrow(): boolean;
}

const svg = (id: string) => document.getElementById(id) as unknown as SVGElement;

/** True until the first layout, on which cards appear one after the other and don't glide. */
let firstLayout = true;

export function buildMap({ open, moved, isNarrow }: Surroundings): View & { resize(): void } {
  buildDefs(svg('defs'));
  drawNodesIn($('nodes'));
  drawParticlesIn($<HTMLCanvasElement>('sparks'));
  drawFramesWith(frame);
  onViewMoved(moved);
  bindInput(open);
  nodeChanged.add((key) => V.on && paintNode(NODES.get(key)));
  allChanged.add(paintNodes);
  facesChanged.add(paintNodes);
  edgesChanged.add(() => {
    dirty.stateDirty = true;
    kick();
  });
  document.addEventListener('visibilitychange', () => {
    if (document.hidden) return cancelFrame();
    dirty.geoAll = dirty.stateDirty = true;
    kick();
  });

  function settleMode() {
    const mode = isNarrow() ? 'scroll' : 'canvas';
    if (mode === V.mode) return false;
    Object.assign(V, { mode, s: 1, tx: 0, ty: 0 });
    $('vp').classList.toggle('scroll', mode === 'scroll');
    $('sizer').removeAttribute('style');
    return true;
  }

  function show() {
    V.on = true;
    $('vp').hidden = false;
    settleMode();
    firstLayout = true;
    layout();
    fitView(false, true);
    showMotion(motion);
  }

  function center(act: (x: number, y: number) => void) {
    const { w, h } = vpSize();
    act(w / 2, h / 2);
  }

  return {
    show,
    hide() {
      V.on = false;
      $('vp').hidden = true;
      showMotion();
      dropPulses();
      cancelFrame();
    },
    layout,
    refit,
    resize() {
      if (!V.on) return;
      if (settleMode()) return show();
      if (V.mode === 'scroll') layout();
      else applyView();
    },
    zoom(direction) {
      userMoved();
      if (!direction) return fitView(true);
      if (V.mode === 'scroll') return center((x, y) => zoomScroll(V.s * 1.2 ** direction, x, y));
      center((x, y) => animateView(scaled(V.s * 1.25 ** direction, { x, y }), 260));
    },
    reveal(id) {
      const key = agentKey(id);
      if (!NODES.has(key) && S.byId.has(id) && !S.foldOpen) {
        S.foldOpen = true;
        layout();
      }
      if (!NODES.has(key)) return;
      if (coveredWidth()) focusSubtree(key);
      else ensureVisible(key, V.mode === 'scroll' || (V.s < 0.55 && !isWhole(key)));
    },
    anchorOf(id) {
      const node = NODES.get(agentKey(id));
      if (!node) return undefined;
      const { x, y, w, h, key } = node;
      const rect = { left: x * V.s + V.tx, top: y * V.s + V.ty, width: w * V.s, height: h * V.s };
      return { rect, growsToEnd: TREE.firstKid.has(key) };
    },
    focusCard: (id) => NODES.get(agentKey(id))?.refs.card?.focus({ preventScroll: true }),
    focusFirst() {
      const matches = matcher({ departments: false });
      const first = TREE.flat.find((key) => {
        const agent = S.byId.get(key.slice(2));
        return agent && NODES.has(key) && matches(agent);
      });
      if (!first) return;
      NODES.get(first)!.refs.card!.focus({ preventScroll: true });
      ensureVisible(first, true);
    },
  };
}

function isWhole(key: string) {
  const { tx: x, ty: y, w, h } = NODES.get(key)!;
  const size = vpSize();
  const [left, top] = [x * V.s + V.tx, y * V.s + V.ty];
  return left > 0 && top > topInset() && left + w * V.s < size.w && top + h * V.s < size.h;
}

function paintNodes() {
  if (V.on) for (const node of NODES.values()) paintNode(node);
}

/** Lays out the whole map. Cards that stay are kept, and glide to their new places. */
function layout() {
  if (!V.on || !S.ready) return;
  const tree = buildTree(V.mode);
  const { nodes, width, height } =
    V.mode === 'canvas' ? layoutCanvas(tree, RTL) : layoutScroll(tree, vpSize().w, RTL);
  Object.assign(V, { ww: width, wh: height });
  keepTree(tree, nodes);
  const now = performance.now();
  nodes.forEach((laid, index) => placeNode(laid, index, now));
  const keys = new Set(nodes.map(({ key }) => key));
  for (const node of NODES.values())
    if (!keys.has(node.key) && !node.leaving) removeNode(node, () => $('vp').focus({ preventScroll: true }));

  reconcileEdges(svg('eg'), edgeList(tree));
  updateSpot();
  paintNodes();
  if (V.mode === 'scroll') applyView();
  dirty.geoAll = dirty.stateDirty = true;
  firstLayout = false;
  kick();
}

function keepTree(tree: TreeNode, nodes: TreeNode[]) {
  TREE.flat = nodes.map(({ key }) => key);
  TREE.parent.clear();
  TREE.firstKid.clear();
  TREE.kidIdx.clear();
  walkTree(tree, ({ key, kids }, parent) => {
    if (parent) TREE.parent.set(key, parent.key);
    if (kids[0]) TREE.firstKid.set(key, kids[0].key);
    const counted = kids.filter(({ kind }) => kind !== 'foldx');
    counted.forEach((kid, at) => TREE.kidIdx.set(kid.key, { at, of: counted.length }));
  });
}

function placeNode(laid: TreeNode, index: number, now: number) {
  const { key, x, y, w, h, compact, ctx, ids, count, depth } = laid;
  let node = NODES.get(key);
  if (node?.leaving) {
    dropNode(node);
    node = undefined;
  }
  const isNew = !node;
  node ??= createNode(laid, index, firstLayout);
  if (node.compact !== compact) {
    node.compact = compact;
    buildCard(node);
  }
  Object.assign(node, { ctx, ids, count, depth });
  if (node.w !== w || node.h !== h) {
    Object.assign(node, { w, h });
    sizeNode(node);
  }
  const stands = node.tx === x && node.ty === y && (!isNew || (node.x === x && node.y === y));
  Object.assign(node, { tx: x, ty: y });
  if (stands) return;
  if (firstLayout || RM.on) {
    Object.assign(node, { x, y, t0: undefined });
    applyPos(node);
  } else if (node.kind !== 'eph' || node.t0 === undefined) {
    Object.assign(node, { fx: node.x, fy: node.y, t0: now });
  }
}

/** Moves everything by one frame of the display. False once nothing moves any more. */
function frame(now: number): boolean {
  let moves = false;
  for (const node of NODES.values()) {
    if (node.t0 === undefined) continue;
    const p = clamp((now - node.t0) / TWEEN, 0, 1);
    const e = ease(p);
    node.x = node.fx + (node.tx - node.fx) * e;
    node.y = node.fy + (node.ty - node.fy) * e;
    applyPos(node);
    if (p === 1) node.t0 = undefined;
    else moves = true;
    dirty.geoAll = true;
  }
  moves = stepView(now) || moves;
  if (dirty.geoAll) {
    dirty.geoAll = false;
    for (const edge of EDGES.values()) updEdgeGeo(edge);
  }
  if (dirty.stateDirty) {
    dirty.stateDirty = false;
    for (const edge of EDGES.values()) applyEdgeState(edge, svg('defs'));
  }
  if (RM.on) clearParticles();
  else moves = stepParticles(now) || moves;
  return moves;
}

const motion: Motion = {
  sendPulse({ id, agentId }, arrived) {
    const P = EDGES.get(`c:${id}`)?.P ?? pathTo(agentKey(agentId));
    pulseAlong(P, {
      dur: P ? clamp(0.9 * P.len, 520, 1100) : 500,
      done() {
        flash(agentKey(agentId), '');
        arrived();
      },
    });
  },
  pulseDel(delegation, back, colour) {
    const P = delPoly(delegation);
    if (!P) return;
    pulseAlong(P, {
      rev: back,
      colour: colour ?? (back ? 'A' : 'G'),
      done: () =>
        back ? flash(agentKey(delegation.parentId), colour === 'R' ? 'r' : '') : flash(delegation.key, 'a'),
    });
  },
  flash,
  popChip,
  followMission: (mission) => followMission(mission),
};

/** Places the soft light behind the owner's card. */
function updateSpot() {
  const owner = NODES.get('owner');
  if (!owner) return;
  const group = svg('spotg');
  const spot = group.firstElementChild ?? group.appendChild(shape('circle', { r: 360, fill: 'url(#spot)' }));
  spot.setAttribute('cx', String(owner.tx + owner.w / 2));
  spot.setAttribute('cy', String(owner.ty + owner.h / 2));
}

/**
 * Defines the gradient of the light behind the owner's card. Its colour is a CSS variable, as it depends on the theme.
 */
function buildDefs(defs: SVGElement) {
  const gradient = defs.appendChild(shape('radialGradient', { id: 'spot' }));
  for (const [offset, opacity] of [
    [0, 0.075],
    [0.45, 0.03],
    [1, 0],
  ] as const)
    gradient.append(shape('stop', { offset, 'stop-opacity': opacity, style: 'stop-color: var(--work)' }));
}
