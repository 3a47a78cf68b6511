// Keeps every circle at its agent's card, however the cards are arranged and zoomed.
import { TW, wall, wallScale } from '../team-view/wall-state.ts';
import { circles, type Circle } from './circles.ts';
import { drawCircle, type Drawn } from './draw-circle.ts';
import { lineTo, RADIUS } from './free-place.ts';
import {
  found,
  moveWithCards,
  isFar,
  isShown,
  layer,
  lines,
  lookAround,
  offsetOf,
  placeAt,
  sizeNow,
  taken,
} from './places.ts';

const drawn = new Map<string, Drawn>();

/** Places all circles. Measures everything before it moves the first one, so that the page is laid out only once. */
export function placeCircles() {
  const shown = isShown();
  if (layer.hidden === shown) layer.hidden = !shown;
  if (!shown) return;
  layer.classList.toggle('far', isFar());
  layer.classList.toggle('moving', Boolean(TW.dragId));
  if (!circles.size) return;
  const sight = lookAround();
  const [scale, size] = [wallScale(), sizeNow()];
  moveWithCards(sight);
  const places = [...circles.values()].map((circle) => {
    const card = sight.cards.get(circle.agentId);
    if (!card) return { circle };
    const place = placeAt(card, offsetOf(circle, sight), scale);
    taken.set(circle.id, place);
    return { circle, place, line: lineTo(card, place, RADIUS * size) };
  });
  for (const { circle, place, line } of places) {
    const parts = drawnOf(circle);
    if (place) parts.put(place, size, line);
    else parts.hide();
  }
}

function drawnOf(circle: Circle): Drawn {
  const known = drawn.get(circle.id);
  if (known) return known;
  const parts = drawCircle(circle);
  drawn.set(circle.id, parts);
  lines.append(parts.line);
  layer.append(parts.el);
  parts.paint();
  return parts;
}

export const paintCircle = ({ id }: Circle) => drawn.get(id)?.paint();
export const paintCircles = () => drawn.forEach((parts) => parts.paint());

export function forgetCircle({ id }: Circle) {
  const parts = drawn.get(id);
  parts?.el.remove();
  parts?.line.remove();
  drawn.delete(id);
  taken.delete(id);
  found.delete(id);
}

/** True if the owner can see the circle now. */
export function isSeen(circle: Circle): boolean {
  const parts = drawn.get(circle.id);
  if (!parts || !isShown() || !parts.el.checkVisibility()) return false;
  const [own, area] = [parts.el.getBoundingClientRect(), wall().main.getBoundingClientRect()];
  const isAcross = own.right > area.left && own.left < area.right;
  return own.width > 0 && isAcross && own.bottom > area.top && own.top < area.bottom;
}
