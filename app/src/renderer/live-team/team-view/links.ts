// The lines between cards: who hands work to whom now and, in some arrangements of the cards, who reports to whom.
import { shape } from '../../shared/svg-shape.ts';
import { roleOf } from '../live-model/agent-words.ts';
import { FINAL_DEL } from '../live-model/mission-records.ts';
import { S } from '../live-model/store.ts';
import { shortName } from '../page/text.ts';
import { TW, wall, wallPlane } from './wall-state.ts';

interface LinkPair {
  from: string;
  to: string;
  st: 'cmd' | 'live' | 'queued' | 'done' | 'fail';
}

const stateOf = (status: string): LinkPair['st'] => {
  if (status === 'done') return 'done';
  if (FINAL_DEL.has(status)) return 'fail';
  return status === 'queued' ? 'queued' : 'live';
};

export function wallPairs(): LinkPair[] {
  const commanded = new Set<string>();
  const pairs: LinkPair[] = [];
  for (const { agentId, finished, dels } of S.missions.values()) {
    if (!finished && !commanded.has(agentId)) {
      commanded.add(agentId);
      pairs.push({ from: 'owner', to: agentId, st: 'cmd' });
    }
    for (const { parentId, targetId, gone, status } of dels.values())
      if (targetId && !gone) pairs.push({ from: parentId, to: targetId, st: stateOf(status) });
  }
  const { mates, fading } = S.passive;
  for (const { parentId, targetId, status } of [...mates, ...fading])
    if (targetId) pairs.push({ from: parentId, to: targetId, st: stateOf(status) });
  return pairs;
}

export function wallRelations(pairs: LinkPair[]) {
  const relations = new Map<string, { from: string[]; to: string[] }>();
  const of = (id: string) => {
    const known = relations.get(id) ?? { from: [], to: [] };
    relations.set(id, known);
    return known;
  };
  const nameOf = (id: string) => {
    const agent = S.byId.get(id);
    return agent ? roleOf(agent) || shortName(agent.name) : '';
  };
  for (const { from, to, st } of pairs) {
    if (st !== 'live' && st !== 'queued') continue;
    of(to).from.push(nameOf(from));
    of(from).to.push(nameOf(to));
  }
  return relations;
}

interface Box {
  left: number;
  top: number;
  right: number;
  bottom: number;
}

const middle = ({ left, right }: Box) => (left + right) / 2;
const path = (...points: [number, number][]) => {
  const [start, ...others] = points.map(([x, y]) => `${x.toFixed(1)} ${y.toFixed(1)}`);
  return `M${start}${others.length === 1 ? 'L' : 'C'}${others.join(' ')}`;
};

/** Connects the edges of two cards that face each other. */
function linkPath(a: Box, b: Box): string {
  const below = b.top >= a.bottom - 4;
  if (below || b.bottom <= a.top + 4) {
    const [from, to] = below ? [a.bottom, b.top] : [a.top, b.bottom];
    const bend = Math.max(26, Math.abs(to - from) / 2) * (below ? 1 : -1);
    return path([middle(a), from], [middle(a), from + bend], [middle(b), to - bend], [middle(b), to]);
  }
  const toRight = b.left >= a.right - 4;
  const [from, to] = toRight ? [a.right, b.left] : [a.left, b.right];
  const [y1, y2] = [a.top + (a.bottom - a.top) * 0.4, b.top + (b.bottom - b.top) * 0.4];
  const bend = Math.max(22, Math.abs(to - from) / 2) * (toRight ? 1 : -1);
  return path([from, y1], [from + bend, y1], [to - bend, y2], [to, y2]);
}

export function wallDrawLinks(pairs = wallPairs()) {
  if (!TW.on) return;
  const sig = `${TW.ver}|${pairs.map(({ from, to, st }) => `${from}>${to}${st}`).join()}`;
  if (sig === TW.linkSig) return;
  TW.linkSig = sig;

  const { inner, links } = wall();
  const origin = inner.getBoundingClientRect();
  const boxes = new Map<string, Box | undefined>();
  function boxOf(id: string): Box | undefined {
    if (boxes.has(id)) return boxes.get(id);
    const el = id === 'owner' ? TW.ownerEl : TW.cards.get(id)?.el;
    const rect = el?.isConnected ? el.getBoundingClientRect() : undefined;
    const box = rect?.width
      ? {
          left: rect.left - origin.left,
          right: rect.right - origin.left,
          top: rect.top - origin.top,
          bottom: rect.bottom - origin.top,
        }
      : undefined;
    boxes.set(id, box);
    return box;
  }
  const lit = pairs.flatMap(({ from, to, st }) => {
    const [a, b] = [boxOf(from), boxOf(to)];
    if (!a || !b || from === to) return [];
    const d = linkPath(a, b);
    return [shape('path', { d, class: `wl glow ${st}` }), shape('path', { d, class: `wl ${st}` })];
  });
  links.replaceChildren(...organisation(boxOf), ...lit);
}

function organisation(boxOf: (id: string) => Box | undefined): SVGElement[] {
  if (!wallPlane() || !['tree', 'circle', 'free'].includes(TW.shape)) return [];
  return [...S.parentOf].flatMap(([child, parent]) => {
    const [a, b] = [boxOf(parent), boxOf(child)];
    if (!a || !b) return [];
    if (TW.shape === 'tree') {
      const half = (a.bottom + b.top) / 2;
      const d = path([middle(a), a.bottom], [middle(a), half], [middle(b), half], [middle(b), b.top]);
      return [shape('path', { d, class: 'wl org' })];
    }
    const d = path([middle(a), (a.top + a.bottom) / 2], [middle(b), (b.top + b.bottom) / 2]);
    return [shape('path', { d, class: 'wl org' })];
  });
}
