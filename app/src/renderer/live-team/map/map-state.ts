// State shared by the parts of the map: its view, its nodes, and the one animation frame that moves everything.
import type { Agent } from '../live-model/records.ts';
import { S, type NodeKey } from '../live-model/store.ts';

export interface MapNode {
  key: NodeKey;
  /** `eph`: a sub-agent. `fold`: the idle agents in one card. `foldx`: the button that folds them again. */
  kind: 'owner' | 'agent' | 'eph' | 'fold' | 'foldx';
  id: string;
  /** Current position (`x`, `y`) and target position (`tx`, `ty`). */
  x: number;
  y: number;
  tx: number;
  ty: number;
  /** Where and when the current glide began; `t0` is missing while the node rests. */
  fx: number;
  fy: number;
  t0?: number;
  w: number;
  h: number;
  el: HTMLElement;
  refs: Record<string, HTMLElement>;
  /** What each part of the card last showed, so that only changed parts are redrawn. */
  last: Record<string, string>;
  compact: boolean;
  leaving: boolean;
  /** True if the agent doesn't fit the filter, and shows only because of its work or of agents below it. */
  ctx: boolean;
  /** Ids of the idle agents that the fold button shows or hides. */
  ids: string[];
  count: number;
  depth: number;
  pops: number;
}

export const NODES = new Map<NodeKey, MapNode>();
export const agentOfNode = ({ id }: MapNode): Agent | undefined => S.byId.get(id);

/** The map's view. `canvas`: a plane that can be moved and zoomed. `scroll`: a list, for narrow windows. */
export const V = {
  mode: 'canvas' as 'canvas' | 'scroll',
  s: 1,
  tx: 0,
  ty: 0,
  /** Width and height of the whole layout. */
  ww: 1,
  wh: 1,
  on: false,
};

export const TREE = {
  parent: new Map<NodeKey, NodeKey>(),
  firstKid: new Map<NodeKey, NodeKey>(),
  kidIdx: new Map<NodeKey, { at: number; of: number }>(),
  /** All nodes in reading order. */
  flat: [] as NodeKey[],
};

export const TWEEN = 520;
/** The course of a glide: slow at the start and at the end. */
export const ease = (p: number) => (p < 0.5 ? 4 * p ** 3 : 1 - (2 - 2 * p) ** 3 / 2);

/** What the next frame has to compute again: the edges' courses, or their states. */
export const dirty = { geoAll: false, stateDirty: false };

let raf = 0;
let frame: (now: number) => boolean = () => false;

/** Sets the function that draws a frame and returns whether something still moves. */
export const drawFramesWith = (run: typeof frame) => void (frame = run);

/** Requests a frame, and further ones while something moves. A hidden page or map draws nothing. */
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
