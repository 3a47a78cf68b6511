// The team view: every agent as a portrait card. The view is rebuilt only when an agent joins, leaves or moves;
// otherwise only changes are repainted.
import { listeners } from '../../shared/listeners.ts';
import { storeChoice } from '../../shared/stored-choices.ts';
import { focusBack } from '../chrome/focus-back.ts';
import { S } from '../live-model/store.ts';
import { RM } from '../page/environment.ts';
import { clamp } from '../page/text.ts';
import {
  buildFlow,
  buildPlane,
  busyIds,
  wallArrange,
  wallFitScale,
  wallPad,
  wallPutCards,
  wallSig,
} from './build.ts';
import { paintWallCard } from './cards.ts';
import { wallDrawLinks, wallPairs, wallRelations } from './links.ts';
import { wallModel, wallOrder, type WallModel } from './wall-model.ts';
import { isGliding, TW, wall, WALL_K, wallPlane, wallSaveFree, type Shape } from './wall-state.ts';

/** Tells that all cards have been repainted. */
export const wallPainted = listeners();
/** Tells that the zoom or the arrangement of the cards has changed. */
export const wallMoved = listeners();
/** Tells that cards have moved: zoomed, arranged anew, moved by hand, or gliding on by one step. */
export const cardsMoved = listeners();
/** Tells that the cards are arranged in another shape, or that other shapes can be chosen now. */
export const shapesChanged = listeners();
/** Tells that the current shape is being left. `isKept`: the shape becomes the owner's own arrangement as it stands. */
export const shapeLeft = listeners<{ isKept: boolean }>();

const FOCUS_REST = 2500;

function toggleFold() {
  TW.fold = !TW.fold;
  wallRender();
}

/** Rebuilds the view. The focused card keeps the focus, so that the owner's next key isn't lost. */
function buildAnew(build: typeof buildFlow, model: WallModel) {
  const focused = document.activeElement;
  build(model, toggleFold);
  focusBack(focused);
}

export function wallRender() {
  if (!TW.on || !S.ready) return;
  const model = wallModel(TW.fold);
  TW.ctx = model.ctx;
  const sig = wallSig(model);
  if (sig !== TW.sig) {
    const before = wallRects();
    TW.sig = sig;
    buildAnew(wallPlane() ? buildPlane : buildFlow, model);
    wallPaintAll();
    wallApplyZoom();
    wallFlip(before);
    return;
  }
  if (TW.shape === 'focus' && wallPlane()) {
    const busy = busyIds(wallOrder(model)).join();
    if (busy !== TW.busySig && Date.now() - TW.busyAt >= FOCUS_REST) {
      const before = wallRects();
      Object.assign(TW, { busySig: busy, busyAt: Date.now() });
      wallArrange(model);
      wallApplyZoom();
      wallFlip(before);
    }
  }
  wallPaintAll();
}

export function wallPaintAll() {
  if (!TW.on) return;
  const pairs = wallPairs();
  TW.rel = wallRelations(pairs);
  for (const id of TW.cards.keys()) paintWallCard(id);
  wallDrawLinks(pairs);
  wallPainted.tell();
}

/** Redraws the lines between the cards after cards have moved without a rebuild. */
export function redrawLinks() {
  TW.linkSig = '';
  wallDrawLinks();
  cardsMoved.tell();
}

type Rects = Map<string, DOMRect>;

const wallRects = (): Rects =>
  new Map(
    [...TW.cards]
      .filter(([, { el }]) => el.isConnected)
      .map(([id, { el }]) => [id, el.getBoundingClientRect()]),
  );

/** Lets the cards glide from their former places. */
function wallFlip(before: Rects) {
  if (RM.on || document.hidden || !before.size) return;
  const scale = wallPlane() ? TW.s || 1 : 1;
  const glides: Animation[] = [];
  for (const [id, { el }] of TW.cards) {
    const from = before.get(id);
    const to = el.isConnected && el.getBoundingClientRect();
    if (!from?.width || !to || !to.width) continue;
    const [dx, dy, k] = [(from.left - to.left) / scale, (from.top - to.top) / scale, from.width / to.width];
    if (Math.abs(dx) < 1 && Math.abs(dy) < 1 && Math.abs(k - 1) < 0.01) continue;
    const glide = el.animate(
      [
        { transformOrigin: '0 0', transform: `translate(${dx}px, ${dy}px) scale(${k})` },
        { transformOrigin: '0 0' },
      ],
      { duration: 640, easing: 'cubic-bezier(.22, .9, .24, 1)' },
    );
    glides.push(glide);
  }
  if (!glides.length) return;
  TW.glides = [...TW.glides, ...glides];
  followCards();
}

/** Redraws the lines between the cards in each frame while cards glide, and once more when they have arrived. */
function followCards() {
  if (isGliding()) requestAnimationFrame(followCards);
  else TW.glides = [];
  redrawLinks();
}

export function wallApplyZoom() {
  const { content } = wall();
  if (wallPlane() && TW.plane?.isConnected) {
    const sized = TW.plane.parentElement!;
    TW.plane.style.cssText = `inline-size: ${TW.W}px; block-size: ${TW.H}px; transform: scale(${TW.s})`;
    sized.style.cssText = `inline-size: ${Math.ceil(TW.W * TW.s)}px; block-size: ${Math.ceil(TW.H * TW.s)}px`;
    content.classList.toggle('small', TW.s < 0.62);
    content.style.removeProperty('--k');
  } else {
    content.classList.remove('small');
    content.style.setProperty('--k', String(WALL_K[TW.zoom]));
  }
  redrawLinks();
  wallMoved.tell();
}

export const wallPercent = () => Math.round((wallPlane() ? TW.s || 1 : WALL_K[TW.zoom]!) * 100);

function setScale(scale: number) {
  TW.s = scale;
  if (TW.shape === 'free') {
    TW.freeS = scale;
    storeChoice('agentsLive.freeS', String(scale));
  }
  wallApplyZoom();
}

/**
 * Zooms the team view: 1 in, -1 out. 0 gives departments and lists their full size, and fits any other arrangement of
 * the cards to the window.
 */
export function wallZoom(direction: 1 | -1 | 0) {
  if (wallPlane()) {
    setScale(direction ? clamp(TW.s * 1.2 ** direction, 0.2, 2.2) : wallFitScale());
    if (!direction) wall().main.scrollTo({ left: 0, top: 0, behavior: 'instant' });
    return;
  }
  TW.zoom = direction ? clamp(TW.zoom + direction, 0, WALL_K.length - 1) : 2;
  storeChoice('agentsLive.zoom', String(TW.zoom));
  wallApplyZoom();
}

/** Zooms the plane so that the point under the pointer stays in place. */
export function zoomPlaneAt(factor: number, x: number, y: number) {
  const { main } = wall();
  const before = TW.s;
  const plane = TW.plane!.getBoundingClientRect();
  const [px, py] = [(x - plane.left) / before, (y - plane.top) / before];
  setScale(clamp(before * factor, 0.2, 2.2));
  main.scrollLeft += px * (TW.s - before);
  main.scrollTop += py * (TW.s - before);
}

/** Fits the team into a new window size: all of it if it stays readable, else its full width, from the top. */
export function wallFitWindow() {
  if (!wallPlane() || !TW.W) return wallPlane() ? wallZoom(0) : wallApplyZoom();
  const { main } = wall();
  const byWidth = (main.clientWidth - 44) / TW.W;
  const byHeight = (main.clientHeight - wallPad() - 34) / TW.H;
  setScale(clamp(byHeight >= 0.6 ? Math.min(byWidth, byHeight) : byWidth, 0.45, 1.1));
  main.scrollTop = 0;
}

export function setShape(shape: Shape) {
  if (shape !== TW.shape) shapeLeft.tell({ isKept: false });
  TW.shape = shape;
  TW.fitNext = true;
  storeChoice('agentsLive.shape', shape);
  shapesChanged.tell();
  wallRender();
  wall().main.scrollTo({ left: 0, top: 0, behavior: 'instant' });
}

/** Brings an agent's card into sight. If the card is folded away with the idle agents, they are unfolded first. */
export function wallReveal(id: string) {
  const isShown = () => TW.cards.get(id)?.el.isConnected ?? false;
  if (isShown()) {
    const behavior = RM.on ? 'instant' : 'smooth';
    return TW.cards.get(id)!.el.scrollIntoView({ block: 'nearest', inline: 'nearest', behavior });
  }
  if (!TW.fold) {
    TW.fold = true;
    wallRender();
  }
  if (isShown())
    TW.cards.get(id)!.el.scrollIntoView({ block: 'center', inline: 'center', behavior: 'instant' });
}

/** Makes the current shape the owner's own arrangement, when a card is first moved by hand. Nothing else moves. */
export function wallMakeFree() {
  if (TW.shape === 'free') return;
  shapeLeft.tell({ isKept: true });
  const { main, content, inner } = wall();
  for (const glide of TW.glides) glide.finish(); // or gliding cards would be kept at a place halfway
  const before = wallRects();
  const model = wallModel(TW.fold);
  // positions of unknown agents belong to another business and stay
  for (const id of [...TW.free.keys()]) if (id === 'owner' || S.byId.has(id)) TW.free.delete(id);

  if (wallPlane()) {
    const uniform = TW.shape === 'grid' || TW.shape === 'focus';
    const left = TW.plane!.getBoundingClientRect().left;
    Object.assign(TW, { freeUniform: uniform, freeS: TW.s, minW: 0, shape: 'free' });
    content.classList.add('free');
    const shifted = () => left - TW.plane!.getBoundingClientRect().left;
    main.scrollLeft -= shifted(); // scrolls back: `free` has made a right-to-left page left-to-right
    const shift = shifted() / TW.s;
    for (const place of TW.pos.values()) place.x = Math.max(0, place.x + shift);
    for (const [id, place] of TW.pos) TW.free.set(id, { ...place });
    TW.sig = wallSig(model);
    wallPutCards();
    wallApplyZoom();
  } else {
    const k = WALL_K[TW.zoom]!;
    const origin = content.getBoundingClientRect();
    const owner = TW.ownerEl?.getBoundingClientRect();
    const placeOf = ({ left, top }: DOMRect) => ({ x: (left - origin.left) / k, y: (top - origin.top) / k });
    for (const [id, rect] of before) TW.free.set(id, placeOf(rect));
    if (owner) TW.free.set('owner', placeOf(owner));
    const minW = content.offsetWidth / k;
    Object.assign(TW, { freeUniform: false, s: k, freeS: k, minW, shape: 'free', fitNext: false });
    TW.sig = wallSig(model);
    buildAnew(buildPlane, model);
    wallPaintAll();
    wallApplyZoom();
    wallFlip(before);
  }
  inner.classList.add('plane');
  shapesChanged.tell();
}

let moveFrame = 0;

export function wallMoveTo(id: string, x: number, y: number) {
  const card = TW.cards.get(id);
  if (!card) return;
  const place = { x: Math.max(0, x), y: Math.max(0, y) };
  TW.free.set(id, place);
  TW.pos.set(id, { ...place });
  Object.assign(card.el.style, { left: `${place.x}px`, top: `${place.y}px` });
  moveFrame ||= requestAnimationFrame(() => {
    moveFrame = 0;
    wallPutCards();
    wallApplyZoom();
  });
}

export function wallNudge(id: string, dx: number, dy: number) {
  wallMakeFree();
  const { x, y } = TW.free.get(id) ?? TW.pos.get(id) ?? { x: 0, y: 0 };
  wallMoveTo(id, x + dx, y + dy);
  wallSaveFree();
}
