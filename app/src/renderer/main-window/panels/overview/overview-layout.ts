// The map's geometry: a tree from the top down, and the lines between its cards.

const CARD = { width: 236, height: 142 };
const GAP = 28;
const LEVEL = 194;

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

/** From the bottom of one card to the top of another. To one that doesn't lie below, it bends out to the right. */
export function linePath(from: Position, to: Position): string {
  const [startX, startY] = [from.x + from.width / 2, from.y + from.height];
  const [endX, endY] = [to.x + to.width / 2, to.y];
  const middle = (startY + endY) / 2;
  const side = Math.max(from.x, to.x) + CARD.width + 12;
  const controls =
    endY > startY ? `${startX} ${middle} ${endX} ${middle}` : `${side} ${startY + 24} ${side} ${endY - 24}`;
  return `M ${startX} ${startY} C ${controls} ${endX} ${endY}`;
}
