// The geometry of the map: a tree from top to bottom, and the lines between its cards.

const CARD = { width: 236, height: 142 };
const GAP = 28;
const LEVEL = 194;
/** The distance between a card and a line that goes around it, and the radius of the line's corners. */
const LANE = 14;
const BEND = 10;

export interface Position {
  x: number;
  y: number;
  width: number;
  height: number;
}

export function layoutOverview({
  nodes,
  parents,
}: {
  nodes: { id: string }[];
  parents: Map<string, string>;
}) {
  const children = new Map<string, string[]>();
  for (const [child, parent] of parents) children.set(parent, [...(children.get(parent) ?? []), child]);
  const positions = new Map<string, Position>();
  let leaves = 0;
  let deepest = 0;

  function place(id: string, depth: number): number {
    const below = (children.get(id) ?? []).map((child) => place(child, depth + 1));
    const x = below.length
      ? below.reduce((sum, one) => sum + one) / below.length
      : leaves++ * (CARD.width + GAP);
    positions.set(id, { x, y: depth * LEVEL, ...CARD });
    deepest = Math.max(deepest, depth);
    return x;
  }
  for (const { id } of nodes) if (!parents.has(id)) place(id, 0);

  return {
    positions,
    width: Math.max(CARD.width, leaves * (CARD.width + GAP) - GAP),
    height: deepest * LEVEL + CARD.height,
  };
}

/**
 * A line from the bottom of one card to the top of another. A line to the next level is a curve. Any other line runs
 * around to the right, through the gaps, so that it doesn't seem to end at a card in between.
 */
export function linePath(from: Position, to: Position, cards: Position[]): string {
  const [startX, startY] = [from.x + from.width / 2, from.y + from.height];
  const [endX, endY] = [to.x + to.width / 2, to.y];
  if (to.y - from.y === LEVEL) {
    const middle = (startY + endY) / 2;
    return `M ${startX} ${startY} C ${startX} ${middle} ${endX} ${middle} ${endX} ${endY}`;
  }
  const [out, back] = [startY + LANE, endY - LANE];
  const passed = cards.filter(({ y }) => y > Math.min(out, back) && y < Math.max(out, back));
  let side = Math.max(from.x, to.x) + CARD.width + GAP / 2;
  for (const { x } of passed.sort((one, other) => one.x - other.x))
    if (side > x - GAP / 4 && side < x + CARD.width + GAP / 4) side = x + CARD.width + GAP / 2;
  const turn = Math.sign(back - out) * BEND;
  return [
    `M ${startX} ${startY} Q ${startX} ${out} ${startX + LANE} ${out}`,
    `H ${side - BEND} Q ${side} ${out} ${side} ${out + turn}`,
    `V ${back - turn} Q ${side} ${back} ${side - BEND} ${back}`,
    `H ${endX + LANE} Q ${endX} ${back} ${endX} ${endY}`,
  ].join(' ');
}
