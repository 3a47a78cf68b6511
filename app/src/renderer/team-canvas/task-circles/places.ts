// How the circles' layer reckons with cards, and where a new circle finds room.
import { $ } from '../../shared/element.ts';
import { h } from '../../shared/h.ts';
import { shownView } from '../chrome/views.ts';
import { sv } from '../page/svg.ts';
import { clamp } from '../page/text.ts';
import { TW, wall, wallScale } from '../team-view/wall-state.ts';
import { RTL } from '../words/language.ts';
import { ORB } from './circles.ts';
import { freePlace, type Box } from './free-place.ts';

export interface Offset {
  dx: number;
  dy: number;
}

export const lines = sv('svg', { 'aria-hidden': 'true' });
export const layer = h('.orbs', { hidden: true });
layer.append(lines);

/** Where circles stand on the layer, by their ids. */
export const taken = new Map<string, { x: number; y: number }>();

export const isShown = () => ORB.on && shownView() === 'team' && !TW.listed;
/** Far away, where nobody reads the cards either, circles are small and without words. */
export const isFar = () => wallScale() < 0.42;
export const sizeNow = () => (isFar() ? Math.max(0.4, wallScale() * 2) : clamp(wallScale(), 0.85, 1.15));

export function cardOf(agentId: string) {
  const card = TW.cards.get(agentId)?.el;
  return card?.isConnected && card.offsetWidth ? card : undefined;
}

/** As the layer reckons. */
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

/** A free spot beside an agent; undefined while its card isn't there. */
export function freeOffset(agentId: string): Offset | undefined {
  const own = cardOf(agentId);
  if (!own) return undefined;
  const origin = layer.getBoundingClientRect();
  const { main, inner } = wall();
  const [seen, whole] = [boxIn(main, origin), boxIn(inner, origin)];
  const area = {
    left: Math.max(seen.left, whole.left),
    right: seen.right,
    top: Math.max(seen.top, whole.top, boxIn($('toolbar'), origin).bottom) + 6,
    bottom: seen.bottom,
  };
  const others = [...TW.cards].filter(([id, { el }]) => id !== agentId && el.isConnected);
  const { x, y } = freePlace(boxIn(own, origin), {
    cards: others.map(([, { el }]) => boxIn(el, origin)),
    taken: [...taken.values()],
    area,
    size: sizeNow(),
    rtl: RTL,
  });
  const scale = wallScale();
  return { dx: x / scale, dy: y / scale };
}
