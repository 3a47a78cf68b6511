// Where a circle finds room beside its agent's card, and the line between the two.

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

interface Surroundings {
  /** Other cards. */
  cards: Box[];
  /** The middles of other circles. */
  taken: Point[];
  area: Box;
  /** Of circles, at this scale. */
  size: number;
  rtl: boolean;
}

/** From the card's middle, in pixels of the screen. The near side comes first, then above and below. */
export function freePlace(card: Box, { cards, taken, area, size, rtl }: Surroundings): Point {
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
  const costs = places.map(([dx, dy], at) => {
    const [x, y] = [middle.x + dx, middle.y + dy];
    const box = { left: x - 54 * size, right: x + 54 * size, top: y - 40 * size, bottom: y + 86 * size };
    const covers = (other: Box) =>
      box.left < other.right && box.right > other.left && box.top < other.bottom && box.bottom > other.top;
    const isNear = (one: Point) => Math.abs(one.x - x) < 108 * size && Math.abs(one.y - y) < 120 * size;
    const leaves =
      box.left < area.left || box.right > area.right || box.top < area.top || box.bottom > area.bottom;
    return at * 0.1 + cards.filter(covers).length * 2 + taken.filter(isNear).length * 20 + (leaves ? 3 : 0);
  });
  const [x, y] = places[costs.indexOf(Math.min(...costs))]!;
  return { x, y };
}

/** From the card's edge to the circle's; empty when they touch. */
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
