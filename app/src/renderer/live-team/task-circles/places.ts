// Positions of circles and cards on the circles' layer, and the search for room for a new circle.
import { $ } from '../../shared/element.ts';
import { h } from '../../shared/h.ts';
import { shape } from '../../shared/svg-shape.ts';
import { shownView } from '../chrome/views.ts';
import { clamp } from '../page/text.ts';
import { wallPad } from '../team-view/build.ts';
import { isGliding, TW, wall, wallScale } from '../team-view/wall-state.ts';
import { RTL } from '../words/language.ts';
import { circles, ORB, type Circle } from './circles.ts';
import { freePlace, hasRoom, isInSight, type Box, type Surroundings } from './free-place.ts';

export interface Offset {
  dx: number;
  dy: number;
}

export const lines = shape('svg', { 'aria-hidden': 'true' });
export const layer = h('.orbs', { hidden: true });
layer.append(lines);

/** Maps each circle's id to the circle's place on the layer that contains all circles. */
export const taken = new Map<string, { x: number; y: number }>();

export const isShown = () => ORB.on && shownView() === 'team' && !TW.listed;
/** True if the cards are too small to read at this zoom. Circles are then small and without text. */
export const isFar = () => wallScale() < 0.42;
export const sizeNow = () => (isFar() ? Math.max(0.4, wallScale() * 2) : clamp(wallScale(), 0.85, 1.15));

export function cardOf(agentId: string) {
  const card = TW.cards.get(agentId)?.el;
  return card?.isConnected && card.offsetWidth ? card : undefined;
}

/** The element's box in coordinates of the layer. */
export function boxIn(element: Element, origin = layer.getBoundingClientRect()): Box {
  const { left, right, top, bottom } = element.getBoundingClientRect();
  return {
    left: left - origin.left,
    right: right - origin.left,
    top: top - origin.top,
    bottom: bottom - origin.top,
  };
}

export const middleOf = ({ left, right, top, bottom }: Box) => ({
  x: (left + right) / 2,
  y: (top + bottom) / 2,
});

/** Maps each circle's id to the place found for the circle, as the distance from the centre of its agent's card. */
export const found = new Map<string, Offset>();

/** Positions of everything on the layer, measured once: measuring after each write would lay out the page again. */
interface Sight extends Pick<Surroundings, 'area' | 'whole'> {
  /** Cards by agent id. The empty id stands for the button that shows idle agents, which no circle may cover either. */
  cards: Map<string, Box>;
}

export function lookAround(): Sight {
  const origin = layer.getBoundingClientRect();
  const { main, inner } = wall();
  const seen = boxIn(main, origin);
  const whole = { ...boxIn(inner, origin), top: wallPad() };
  const cards = new Map<string, Box>();
  for (const [id, { el }] of TW.cards) {
    const box = el.isConnected && boxIn(el, origin);
    if (box && box.right > box.left) cards.set(id, box);
  }
  const fold = inner.querySelector('.w-fold');
  if (fold) cards.set('', boxIn(fold, origin));
  const area = {
    left: Math.max(seen.left, whole.left),
    right: seen.right,
    top: Math.max(seen.top, whole.top, boxIn($('toolbar'), origin).bottom) + 6,
    bottom: seen.bottom,
  };
  return { cards, area, whole };
}

const lastOffset = (circle: Circle): Offset =>
  circle.chosenIn === TW.shape ? circle : (found.get(circle.id) ?? circle);
const isSet = ({ dx, dy }: Offset) => dx !== 0 || dy !== 0;

/** A circle's position on the layer, at least 50 px from the layer's top and left edges. */
export function placeAt(card: Box, { dx, dy }: Offset, scale = wallScale()) {
  const { x, y } = middleOf(card);
  return { x: Math.max(50, x + dx * scale), y: Math.max(50, y + dy * scale) };
}

/**
 * Moves all circles with their cards before any circle looks for room. Otherwise a circle would avoid the former place
 * of another one, and would jump whenever cards glide or the view is zoomed.
 */
export function moveWithCards({ cards }: Sight) {
  taken.clear();
  const scale = wallScale();
  for (const circle of circles.values()) {
    const [card, last] = [cards.get(circle.agentId), lastOffset(circle)];
    if (card && isSet(last)) taken.set(circle.id, placeAt(card, last, scale));
  }
}

/** The circle's distance from the centre of its agent's card. */
export function offsetOf(circle: Circle, sight = lookAround()): Offset {
  const { id, agentId, chosenIn } = circle;
  const last = lastOffset(circle);
  if (chosenIn === TW.shape) {
    found.delete(id);
    return last;
  }
  const card = sight.cards.get(agentId);
  const hasPlace = isSet(last);
  // while cards are dragged or glide, each circle moves with its own card, and none gives way to another card
  if (!card || (hasPlace && (TW.dragId || isGliding()))) return last;
  const around = surroundingsOf(agentId, sight, id);
  const { x, y } = middleOf(card);
  const scale = wallScale();
  const place = { x: x + last.dx * scale, y: y + last.dy * scale };
  // a place out of sight is kept only if it was found for this arrangement since the page was loaded
  const isSeen = found.has(id) || isInSight(place, card, around);
  const isFree = hasPlace && isSeen && hasRoom(place, { ...around, cards: [...around.cards, card] });
  const offset = isFree ? last : (freeOffset(agentId, sight, id) ?? last);
  if (!isGliding()) found.set(id, offset);
  if (!chosenIn) Object.assign(circle, offset);
  return offset;
}

/**
 * Call when the current shape becomes the owner's own arrangement (`free`). No circle moves. Circles that the owner
 * placed in this shape count as placed in `free` from now on. Those placed in the former `free` no longer count as
 * placed by the owner.
 */
export function keepPlaces() {
  for (const circle of circles.values()) {
    if (circle.chosenIn === TW.shape) circle.chosenIn = 'free';
    else if (circle.chosenIn === 'free') Object.assign(circle, found.get(circle.id), { chosenIn: '' });
  }
}

/**
 * Call when the cards are arranged in another way, so that circles look for room again. The places that the owner chose
 * are kept for the arrangement in which they were chosen.
 */
export function forgetFoundPlaces() {
  found.clear();
  for (const circle of circles.values()) if (!circle.chosenIn) Object.assign(circle, { dx: 0, dy: 0 });
}

/** A free place beside an agent, as the distance from its card's centre. Undefined if the card isn't shown. */
export function freeOffset(agentId: string, sight = lookAround(), circleId = ''): Offset | undefined {
  const own = sight.cards.get(agentId);
  if (!own) return undefined;
  const { x, y } = freePlace(own, surroundingsOf(agentId, sight, circleId));
  const scale = wallScale();
  return { dx: x / scale, dy: y / scale };
}

/** What a circle beside this agent has to avoid. */
const surroundingsOf = (agentId: string, { cards, ...areas }: Sight, circleId: string): Surroundings => ({
  ...areas,
  cards: [...cards].filter(([id]) => id !== agentId).map(([, box]) => box),
  taken: [...taken].filter(([id]) => id !== circleId).map(([, place]) => place),
  size: sizeNow(),
  rtl: RTL,
});
