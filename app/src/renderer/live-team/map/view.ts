// The map's view: panning, zooming, and bringing cards into sight.
import { $ } from '../../shared/element.ts';
import { showPercent, lastUserMove } from '../chrome/zoom.ts';
import type { Mission } from '../live-model/mission-records.ts';
import { isFiltering } from '../live-model/matching.ts';
import { agentKey, type NodeKey } from '../live-model/store.ts';
import { RM } from '../page/environment.ts';
import { clamp } from '../page/text.ts';
import { RTL } from '../words/language.ts';
import type { Pt } from './curves.ts';
import { ease, kick, NODES, TREE, TWEEN, V, type MapNode } from './map-state.ts';

const SMIN = 0.22;
const SMAX = 1.6;

interface Look {
  s: number;
  tx: number;
  ty: number;
}

let viewAnim: { from: Look; to: Look; t0: number; dur: number } | undefined;
let inertia: { vx: number; vy: number; t: number } | undefined;
let refitT: ReturnType<typeof setTimeout> | undefined;

/** Called after every move, so that boxes beside a card can follow. */
let moved = () => {};
export const onViewMoved = (listener: typeof moved) => void (moved = listener);

export function applyView() {
  const [ground, world, sizer] = [$('ground'), $('world'), $('sizer')];
  const { mode, s, tx, ty, ww, wh } = V;
  world.style.scale = s.toFixed(4);
  if (mode === 'canvas') {
    world.style.translate = `${Math.round(tx)}px ${Math.round(ty)}px`; // whole pixels, or texts would be blurred
    const dots = 24 * s;
    const size = `${dots.toFixed(2)}px ${dots.toFixed(2)}px`;
    if (ground.style.backgroundSize !== size) ground.style.backgroundSize = size;
    ground.style.translate = `${(tx % dots) - dots}px ${(ty % dots) - dots}px`;
  } else {
    world.style.translate = 'none';
    Object.assign(sizer.style, { width: `${Math.ceil(ww * s)}px`, height: `${Math.ceil(wh * s)}px` });
  }
  $('vp').classList.toggle('far', s <= 0.8);
  if (V.on) showPercent(Math.round(s * 100));
  moved();
}

export function vpSize() {
  const [vp, stage] = [$('vp'), $('stage')];
  return { w: vp.clientWidth || stage.clientWidth, h: vp.clientHeight || stage.clientHeight };
}

export function topInset() {
  const { offsetTop, offsetHeight } = $('toolbar');
  return V.mode === 'canvas' && offsetHeight ? offsetTop + offsetHeight + 12 : 0;
}

export function setLook(look: Look) {
  Object.assign(V, look);
  applyView();
}

/** The view `from` at another scale. The part of the map that was at the point `at` is then at the point `to`. */
export function scaled(scale: number, at: Pt, to = at, from: Look = V): Look {
  const s = clamp(scale, SMIN, SMAX);
  const k = s / from.s;
  return { s, tx: to.x - (at.x - from.tx) * k, ty: to.y - (at.y - from.ty) * k };
}

export function zoomScroll(scale: number, x: number, y: number) {
  const s = clamp(scale, 0.6, 1.8);
  const k = s / V.s;
  if (Math.abs(k - 1) < 0.001) return;
  const vp = $('vp');
  const { scrollLeft, scrollTop } = vp;
  V.s = s;
  applyView();
  vp.scrollTo({ left: (scrollLeft + x) * k - x, top: (scrollTop + y) * k - y, behavior: 'instant' });
}

export function animateView(to: Look, dur = 460) {
  if (RM.on || !V.on) return setLook(to);
  viewAnim = { from: { s: V.s, tx: V.tx, ty: V.ty }, to, t0: performance.now(), dur };
  kick();
}

/** Moves the view by one frame of a glide or a fling. False once the movement is over. */
export function stepView(now: number): boolean {
  if (viewAnim) {
    const { from, to, t0, dur } = viewAnim;
    const p = clamp((now - t0) / dur, 0, 1);
    const e = ease(p);
    const between = (name: keyof Look) => from[name] + (to[name] - from[name]) * e;
    if (p === 1) viewAnim = undefined;
    setLook({ s: between('s'), tx: between('tx'), ty: between('ty') });
  }
  if (inertia) {
    const dt = Math.min(48, Math.max(0, now - inertia.t));
    V.tx += inertia.vx * dt;
    V.ty += inertia.vy * dt;
    const drag = 0.93 ** (dt / 16);
    inertia = { vx: inertia.vx * drag, vy: inertia.vy * drag, t: now };
    if (Math.abs(inertia.vx) < 0.02 && Math.abs(inertia.vy) < 0.02) inertia = undefined;
    applyView();
  }
  return Boolean(viewAnim || inertia);
}

export function stopMotion() {
  viewAnim = inertia = undefined;
}

export function fling(vx: number, vy: number) {
  inertia = { vx, vy, t: performance.now() };
  kick();
}

interface Bounds {
  x0: number;
  y0: number;
  x1: number;
  y1: number;
}

function boundsOf(nodes: MapNode[]): Bounds | undefined {
  if (!nodes.length) return undefined;
  return {
    x0: Math.min(...nodes.map(({ tx }) => tx)),
    y0: Math.min(...nodes.map(({ ty }) => ty)),
    x1: Math.max(...nodes.map(({ tx, w }) => tx + w)),
    y1: Math.max(...nodes.map(({ ty, h }) => ty + h)),
  };
}

const staying = () => [...NODES.values()].filter(({ leaving }) => !leaving);

export function fitView(animate: boolean, initial = false) {
  if (V.mode === 'scroll') {
    V.s = 1;
    applyView();
    return $('vp').scrollTo({ left: 0, top: 0, behavior: animate && !RM.on ? 'smooth' : 'instant' });
  }
  const box = boundsOf(staying().filter(({ compact }) => !initial || !compact));
  if (!box) return;
  const look = fitting(box, initial);
  if (animate) animateView(look);
  else setLook(look);
}

function fitting({ x0, y0, x1, y1 }: Bounds, initial: boolean): Look {
  const { w, h } = vpSize();
  const top = topInset();
  const m = 36;
  const [bw, bh] = [x1 - x0, y1 - y0];
  const s = clamp(Math.min((w - 2 * m) / bw, (h - top - m) / bh), SMIN, initial ? 1.1 : 1.25);
  if (!initial || s >= 0.62) {
    return { s, tx: (w - bw * s) / 2 - x0 * s, ty: top + (h - top - m - bh * s) / 2 - y0 * s };
  }
  // the map is too large to be readable as a whole: show its start, with the owner in sight
  const readable = clamp((w - 2 * m) / bw, 0.62, 0.8);
  const atStart = RTL ? w - m - x1 * readable : m - x0 * readable;
  const tx = bw * readable < w - 2 * m ? (w - bw * readable) / 2 - x0 * readable : atStart;
  const ty = top + 6 - y0 * readable;
  const owner = NODES.get('owner');
  const ownerAt = owner ? (owner.ty + owner.h / 2) * readable + ty : 0;
  return { s: readable, tx, ty: ownerAt > 0.6 * h ? ty - (ownerAt - 0.48 * h) : ty };
}

export function refit() {
  clearTimeout(refitT);
  refitT = setTimeout(() => fitView(true, !isFiltering()), 0.4 * TWEEN);
}

export function ensureVisible(key: NodeKey, center = false) {
  const node = NODES.get(key);
  if (!node) return;
  const { tx: x, ty: y, w, h } = node;
  const size = vpSize();
  if (V.mode === 'scroll') {
    const vp = $('vp');
    const at = y * V.s;
    const isHidden = at < vp.scrollTop + 8 || at + h * V.s > vp.scrollTop + size.h - 40;
    if (center || isHidden)
      vp.scrollTo({ top: Math.max(0, at - 0.18 * size.h), behavior: RM.on ? 'instant' : 'smooth' });
    return;
  }
  const s = center && V.s < 0.72 ? 0.82 : V.s;
  const top = topInset();
  const [sx, sy] = [x * s + V.tx, y * s + V.ty];
  const isVisible = sx > 20 && sx + w * s < size.w - 20 && sy > top && sy + h * s < size.h - 20;
  if (isVisible && !center) return;
  const to = {
    s,
    tx: size.w / 2 - (x + w / 2) * s,
    ty: top + (size.h - top) / 2 - (y + h / 2) * s,
  };
  animateView(to, 520);
}

/** How much of the map's width an open conversation covers. */
export function coveredWidth() {
  const { offsetWidth } = $('result');
  return V.mode === 'canvas' && offsetWidth ? offsetWidth + 24 : 0;
}

/** Fits the cards `keys` into the space that an open conversation leaves free. */
export function focusKeys(keys: NodeKey[], withOwnerOk = true) {
  if (V.mode !== 'canvas' || !NODES.has(keys[0] ?? '')) return;
  const panelW = coveredWidth();
  const of = (wanted: NodeKey[]) => boundsOf(staying().filter(({ key }) => wanted.includes(key)));
  const { w, h } = vpSize();
  const top = topInset();
  const aw = w - panelW - 40;
  const fits = ({ x0, y0, x1, y1 }: Bounds) => Math.min((aw - 40) / (x1 - x0), (h - top - 64) / (y1 - y0));
  const own = of(keys);
  const withOwner = withOwnerOk && of([...keys, 'owner']);
  const box = withOwner && fits(withOwner) >= 0.62 ? withOwner : own;
  if (!box) return;
  const s = clamp(Math.min(fits(box), V.s < 0.72 ? 0.84 : Math.max(V.s, 0.8)), 0.45, 1);
  const middle = (RTL ? panelW : 0) + 20 + aw / 2;
  const to = {
    s,
    tx: middle - ((box.x0 + box.x1) / 2) * s,
    ty: top + (h - top - 24) / 2 - ((box.y0 + box.y1) / 2) * s,
  };
  animateView(to, 560);
}

const reportsOf = (key: NodeKey) =>
  [...TREE.parent].filter(([, parent]) => parent === key).map(([kid]) => kid);

export const focusSubtree = (key: NodeKey) =>
  V.mode === 'scroll' ? ensureVisible(key) : focusKeys([key, ...reportsOf(key)]);

/**
 * Keeps the agent of a command in sight, together with the agents below it and those that it has given work to, unless
 * the owner has just moved the map. In a narrow window, the page always scrolls to the agent alone.
 */
export function followMission({ agentId, dels }: Mission, onlyIfHidden = true) {
  const own = agentKey(agentId);
  if (!NODES.has(own)) return;
  if (V.mode === 'scroll') return ensureVisible(own);
  if (Date.now() - lastUserMove < 4000) return;
  const keys = [...new Set([own, ...reportsOf(own), ...[...dels.values()].map(({ key }) => key)])].filter(
    (key) => NODES.has(key),
  );
  const { w, h } = vpSize();
  const isHidden = keys.some((key) => {
    const node = NODES.get(key)!;
    const [x, y] = [node.tx * V.s + V.tx, node.ty * V.s + V.ty];
    return x < 12 || y < topInset() || x + node.w * V.s > w - 12 || y + node.h * V.s > h - 28;
  });
  if (isHidden || !onlyIfHidden) focusKeys(keys, false);
}
