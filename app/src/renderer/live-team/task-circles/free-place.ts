// Finds room for a circle beside its agent's card, and draws the line between the two.

interface Point {
  x: number;
  y: number;
}

export interface Box {
  left: number;
  right: number;
  top: number;
  bottom: number;
}

export const RADIUS = 35;
/** How many steps to search in each direction if there is no room beside the card. */
const FARTHEST = 16;

export interface Surroundings {
  /** Other agents' cards. */
  cards: Box[];
  /** Centres of other circles. */
  taken: Point[];
  /** The part of the circles' layer that is in sight. */
  area: Box;
  /** The whole layer, except the part that the toolbar covers. The layer can grow downwards. */
  whole: Box;
  /** Scale of the circles. */
  size: number;
  rtl: boolean;
}

const overlap = (one: Box, other: Box) =>
  one.left < other.right && one.right > other.left && one.top < other.bottom && one.bottom > other.top;

const isWithin = (one: Box, area: Box) =>
  one.left >= area.left && one.right <= area.right && one.top >= area.top && one.bottom <= area.bottom;

/** The space for a circle with its caption. */
const boxAt = ({ x, y }: Point, size: number): Box => ({
  left: x - 54 * size,
  right: x + 54 * size,
  top: y - 40 * size,
  bottom: y + 86 * size,
});

const isNear = (one: Point, other: Point, size: number) =>
  Math.abs(one.x - other.x) < 108 * size && Math.abs(one.y - other.y) < 120 * size;

/** True if a circle at `place` covers no card and no other circle, and can be scrolled into sight. */
export function hasRoom(place: Point, { cards, taken, whole, size }: Omit<Surroundings, 'area' | 'rtl'>) {
  const box = boxAt(place, size);
  return (
    isWithin(box, { ...whole, bottom: Infinity }) &&
    !cards.some((card) => overlap(box, card)) &&
    !taken.some((one) => isNear(one, place, size))
  );
}

/** True if the circle is in sight, or if its card is out of sight too. */
export const isInSight = (place: Point, card: Box, { area, size }: Pick<Surroundings, 'area' | 'size'>) =>
  !overlap(card, area) || isWithin(boxAt(place, size), area);

/**
 * A free place for a circle, in screen pixels from the card's centre. The place is beside the card if possible, else
 * above or below it, else farther away.
 */
export function freePlace(card: Box, around: Surroundings): Point {
  const { cards, taken, area, whole, size, rtl } = around;
  const f = rtl ? -1 : 1;
  const [halfWidth, halfHeight] = [(card.right - card.left) / 2, (card.bottom - card.top) / 2];
  const middle = { x: card.left + halfWidth, y: card.top + halfHeight };
  const beside = f * (halfWidth + 64 * size);
  const [row, column] = [128 * size, f * 124 * size];
  const [above, below] = [-(halfHeight + 98 * size), halfHeight + 50 * size];
  const places: [number, number][] = [
    [beside, 0],
    [beside, -row],
    [beside, row],
    [0, above],
    [column, above],
    [-column, above],
    [0, below],
    [column, below],
    [-column, below],
    [-beside, 0],
    [-beside, -row],
    [-beside, row],
    [beside, -2 * row],
    [beside, 2 * row],
  ];
  const at = ([dx, dy]: [number, number]) => ({ x: middle.x + dx, y: middle.y + dy });
  const withOwn = { ...around, cards: [...cards, card] };
  const isClean = (place: Point, within: Box) =>
    isWithin(boxAt(place, size), within) && hasRoom(place, withOwn);
  // if the card is out of sight, its circles may be too
  const seen = overlap(card, area) ? area : whole;
  const farther = () => steps.map(([x, y]): [number, number] => [f * x * 60 * size, y * 64 * size]);
  const clean =
    places.find((place) => isClean(at(place), seen)) ??
    farther().find((place) => isClean(at(place), seen)) ??
    farther().find((place) => isClean(at(place), whole)) ??
    farther().find((place) => hasRoom(at(place), withOwn));
  if (clean) return { x: clean[0], y: clean[1] };

  const costs = places.map((place, index) => {
    const there = at(place);
    const box = boxAt(there, size);
    const covered = cards.filter((other) => overlap(box, other)).length;
    const near = taken.filter((one) => isNear(one, there, size)).length;
    return index * 0.1 + covered * 2 + near * 20 + (isWithin(box, seen) ? 0 : 3);
  });
  const [x, y] = places[costs.indexOf(Math.min(...costs))]!;
  return { x, y };
}

/** Places to try around the card, nearest first, in steps to the side and down. */
const steps = Array.from({ length: (2 * FARTHEST + 1) ** 2 }, (_, index): [number, number] => [
  (index % (2 * FARTHEST + 1)) - FARTHEST,
  Math.floor(index / (2 * FARTHEST + 1)) - FARTHEST,
]).sort((one, other) => Math.hypot(...one) - Math.hypot(...other));

/** The line from the edge of the card to the edge of the circle; empty if they touch. */
export function lineTo(card: Box, { x, y }: Point, radius: number): string {
  const [halfWidth, halfHeight] = [(card.right - card.left) / 2, (card.bottom - card.top) / 2];
  const from = { x: card.left + halfWidth, y: card.top + halfHeight };
  const [dx, dy] = [x - from.x, y - from.y];
  const length = Math.hypot(dx, dy);
  const leaves = Math.min(
    dx ? halfWidth / Math.abs(dx) : Infinity,
    dy ? halfHeight / Math.abs(dy) : Infinity,
  );
  if (!length || leaves * length >= length - radius) return '';
  const at = (share: number) => `${(from.x + dx * share).toFixed(1)} ${(from.y + dy * share).toFixed(1)}`;
  return `M${at(leaves)}L${at((length - radius) / length)}`;
}
