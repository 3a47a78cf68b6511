// What the parts of the map share: how it is looked at, what is drawn on it, and the one frame in which all of it moves.
import type { Agent } from '../live-model/records.ts';
import { S, type NodeKey } from '../live-model/store.ts';

export interface MapNode {
  key: NodeKey;
  kind: 'owner' | 'agent' | 'eph' | 'fold' | 'foldx';
  id: string;
  /** Where it is drawn now, and where the layout wants it. */
  x: number;
  y: number;
  tx: number;
  ty: number;
  /** Where and when its glide began; no time while it rests. */
  fx: number;
  fy: number;
  t0?: number;
  w: number;
  h: number;
  el: HTMLElement;
  refs: Record<string, HTMLElement>;
  /** What each part last showed. */
  last: Record<string, string>;
  compact: boolean;
  leaving: boolean;
  ctx: boolean;
  /** The agents of the fold. */
  ids: string[];
  count: number;
  depth: number;
  pops: number;
}

export const NODES = new Map<NodeKey, MapNode>();
export const agentOfNode = ({ id }: MapNode): Agent | undefined => S.byId.get(id);

/** `canvas`: a plane that is moved and scaled. `scroll`: a list, for narrow windows. */
export const V = {
  mode: 'canvas' as 'canvas' | 'scroll',
  s: 1,
  tx: 0,
  ty: 0,
  /** The size of all that is laid out. */
  ww: 1,
  wh: 1,
  on: false,
};

/** Rewritten by every layout. */
export const TREE = {
  parent: new Map<NodeKey, NodeKey>(),
  firstKid: new Map<NodeKey, NodeKey>(),
  kidIdx: new Map<NodeKey, { at: number; of: number }>(),
  /** In the order of reading. */
  flat: [] as NodeKey[],
};

export const TWEEN = 520;
/** Slow at both ends. */
export const ease = (p: number) => (p < 0.5 ? 4 * p ** 3 : 1 - (2 - 2 * p) ** 3 / 2);

/** What the next frame has to work out anew. */
export const dirty = { geoAll: false, stateDirty: false };

let raf = 0;
let frame: (now: number) => boolean = () => false;

/** `run` answers whether something still moves. */
export const drawFramesWith = (run: typeof frame) => void (frame = run);

/** Asks for one frame. Nothing is drawn while nothing moves or nobody looks. */
export function kick() {
  if (raf || document.hidden || !V.on) return;
  raf = requestAnimationFrame((now) => {
    raf = 0;
    if (V.on && frame(now)) kick();
  });
}

export function cancelFrame() {
  cancelAnimationFrame(raf);
  raf = 0;
}
