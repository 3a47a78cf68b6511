// The state of the team view: its cards, its shape, its zoom, and the owner's own arrangement.
import { $ } from '../../shared/element.ts';
import { storeChoice, storedChoice, storedValue } from '../../shared/stored-choices.ts';
import type { AnswerState } from '../card-parts/answer-chip.ts';
import { S } from '../live-model/store.ts';
import { QS } from '../page/environment.ts';
import type { Point, Size } from './shapes.ts';

/** The shapes in which cards can always be arranged. `free`, the owner's own arrangement, is offered once it exists. */
const SHAPES = ['depts', 'tree', 'circle', 'grid', 'focus'] as const;
export type Shape = (typeof SHAPES)[number] | 'free';

/** Zoom steps while the cards stand in departments. Other arrangements are zoomed without steps. */
export const WALL_K = [0.72, 0.85, 1, 1.2, 1.45, 1.75] as const;
export const WALL_M = 30;
const usualStep = 2;
const usualCard: Size = { w: 158, h: 170 };

export type CardKind = '' | 'head' | 'top';

export interface WallCard {
  id: string;
  extra: CardKind;
  el: HTMLElement;
  ph: HTMLElement;
  nm: HTMLElement;
  rl: HTMLElement;
  tk: HTMLElement;
  chip: HTMLElement;
  mg: HTMLElement;
  rel: HTMLElement;
  txt: HTMLElement;
  img?: HTMLElement;
  ans?: HTMLElement;
  answer: AnswerState;
  /** What each part of the card last showed, so that only changed parts are redrawn. */
  last: Record<string, string>;
}

/** The state of the team view. */
export const TW = {
  on: false,
  zoom: usualStep as number,
  cards: new Map<string, WallCard>(),
  /** Signature of the last build. An empty signature makes the next render rebuild the view. */
  sig: '',
  fold: false,
  linkSig: '',
  ver: 0,
  /** Agents that are shown although they don't match the search or the filter, such as managers of those that do. */
  ctx: new Set<string>(),
  rel: new Map<string, { from: string[]; to: string[] }>(),
  ownerEl: undefined as HTMLElement | undefined,
  plane: undefined as HTMLElement | undefined,
  shape: 'depts' as Shape,
  /** The scale of the plane on which the cards stand, unless they are in departments or a list. 0 until it is known. */
  s: 0,
  W: 0,
  H: 0,
  pos: new Map<string, Point>(),
  /**
   * The cards' places in the owner's own arrangement, by agent id, and by "owner" for the owner's card. May also
   * contain agents of the owner's other businesses.
   */
  free: new Map<string, Point>(),
  freeS: 0,
  freeUniform: false,
  minW: 0,
  fitNext: true,
  justDragged: 0,
  dragId: '',
  /** The cards' latest glides to new places; some may have ended. */
  glides: [] as Animation[],
  busySig: '',
  busyAt: 0,
  /** True in a narrow window, which shows a list, whatever arrangement of cards (`shape`) the owner has chosen. */
  listed: false,
};

export const wall = () => ({
  shell: $('wall'),
  main: $('wallMain'),
  inner: $('wallInner'),
  content: $('wallContent'),
  links: document.getElementById('wallLinks') as unknown as SVGElement,
});

export const wallPlane = () => TW.shape !== 'depts' && !TW.listed;
export const wallScale = () => (wallPlane() ? TW.s || 1 : WALL_K[TW.zoom]!);

/**
 * True while cards glide to new places. The animations themselves are checked, since they may begin late on a busy
 * computer.
 */
export const isGliding = () => TW.glides.some(({ playState }) => playState === 'running');

export function wallDim(id: string): Size {
  const el = id === 'owner' ? TW.ownerEl : TW.cards.get(id)?.el;
  const [w, h] = [el?.offsetWidth ?? 0, el?.offsetHeight ?? 0];
  if (w && h) return { w, h };
  return id === 'owner' ? { w: 200, h: 44 } : usualCard;
}

const storedNumber = (key: string) => Number.parseFloat(storedChoice(key) ?? '') || 0;

export function wallLoadArrangement() {
  const step = Number.parseInt(storedChoice('agentsLive.zoom') ?? '', 10);
  TW.zoom = step in WALL_K ? step : usualStep;
  TW.free = new Map(storedPositions());
  TW.freeS = Math.max(0, storedNumber('agentsLive.freeS'));
  TW.freeUniform = storedChoice('agentsLive.freeUniform') === '1';
  TW.minW = Math.max(0, storedNumber('agentsLive.freeW'));
  const wanted = QS.get('shape') ?? storedChoice('agentsLive.shape');
  TW.shape = offeredShapes().find((shape) => shape === wanted) ?? 'depts';
}

function storedPositions(): [string, Point][] {
  return Object.entries(Object(storedValue('agentsLive.pos'))).flatMap(([id, at]): [string, Point][] => {
    const [x, y] = Array.isArray(at) ? at.map(Number) : [];
    return Number.isFinite(x) && Number.isFinite(y) ? [[id, { x: x!, y: y! }]] : [];
  });
}

/**
 * Whether the owner has made an arrangement for this business. The app stores the arrangements of all businesses
 * together, so only positions of this business's agents count. Until the agents are loaded, any position counts.
 */
const hasOwnArrangement = () =>
  S.ready ? [...TW.free.keys()].some((id) => S.byId.has(id)) : TW.free.size > 0;

export const offeredShapes = (): Shape[] => [...SHAPES, ...(hasOwnArrangement() ? (['free'] as const) : [])];

/** Call once the agents are loaded, because only their ids show whether this business has an own arrangement. */
export function settleShape() {
  if (!offeredShapes().includes(TW.shape)) TW.shape = 'depts';
}

export function wallSaveFree() {
  const rounded = (n: number) => Math.round(n * 10) / 10;
  const positions = [...TW.free].map(([id, { x, y }]) => [id, [rounded(x), rounded(y)]]);
  storeChoice('agentsLive.pos', JSON.stringify(Object.fromEntries(positions)));
  storeChoice('agentsLive.shape', 'free');
  storeChoice('agentsLive.freeS', String(TW.s));
  storeChoice('agentsLive.freeUniform', TW.freeUniform ? '1' : '0');
  storeChoice('agentsLive.freeW', String(TW.minW || 0));
}
