// Arranges the cards in a tree, a circle or another shape. Each function returns their centres, in pixels at full size.
import type { Placed, Team, WallModel } from './wall-model.ts';

export interface Point {
  x: number;
  y: number;
}

export interface Size {
  w: number;
  h: number;
}

export type Centres = Map<string, Point>;
type SizeOf = (id: string) => Size;

const diagonal = ({ w, h }: Size) => Math.hypot(w, h);
const usual: Size = { w: 158, h: 170 };

/** Agents without a team, in columns of five beside the teams. */
function wallSide(ids: readonly string[], x: number, top: number, sizeOf: SizeOf, out: Centres) {
  if (!ids.length) return;
  const { w, h } = sizeOf(ids[0]!);
  ids.forEach((id, at) =>
    out.set(id, {
      x: x + Math.floor(at / 5) * (w + 16) + w / 2,
      y: top + (at % 5) * (h + 16) + h / 2,
    }),
  );
}

const columnsOf = ({ depts, direct }: Team): { head?: string; members: string[] }[] => [
  ...depts,
  ...(direct.length ? [{ members: direct }] : []),
];

export function shapeTree({ teams, looseShown }: WallModel, sizeOf: SizeOf): Centres {
  const out: Centres = new Map();
  let top = 0;
  let widest = 0;
  for (const team of teams) {
    const { total, bottom } = treeOf(team, top, sizeOf, out);
    widest = Math.max(widest, total);
    top = bottom + 90;
  }
  wallSide(looseShown, teams.length ? widest / 2 + 60 : 0, 0, sizeOf, out);
  return out;
}

function treeOf(team: Team, top: number, sizeOf: SizeOf, out: Centres) {
  const columns = columnsOf(team).map(({ head, members }) => {
    const member = members[0] ? sizeOf(members[0]) : usual;
    const inRow = members.length > 4 ? 2 : 1;
    const headSize = head ? sizeOf(head) : { w: 0, h: 0 };
    return {
      head,
      headSize,
      members,
      member,
      inRow,
      width: Math.max(headSize.w, inRow * member.w + (inRow - 1) * 14),
    };
  });
  const total = columns.reduce((sum, { width }) => sum + width, 0) + 26 * Math.max(0, columns.length - 1);
  const root = sizeOf(team.id);
  out.set(team.id, { x: 0, y: top + root.h / 2 });
  const headsTop = top + root.h + 70;
  let bottom = headsTop;
  let left = -total / 2;
  for (const { head, headSize, members, member, inRow, width } of columns) {
    const x = left + width / 2;
    left += width + 26;
    if (head) out.set(head, { x, y: headsTop + headSize.h / 2 });
    const start = head ? headsTop + headSize.h + 40 : headsTop;
    members.forEach((id, at) => {
      const row = Math.floor(at / inRow);
      const across = inRow === 1 ? 0 : ((at % inRow) - 0.5) * (member.w + 14);
      out.set(id, { x: x + across, y: start + row * (member.h + 14) + member.h / 2 });
    });
    bottom = Math.max(bottom, start + Math.ceil(members.length / inRow) * (member.h + 14));
  }
  return { total, bottom };
}

export function shapeCircle({ teams, looseShown }: WallModel, sizeOf: SizeOf): Centres {
  const out: Centres = new Map();
  if (!teams.length) {
    const first = looseShown[0] ? sizeOf(looseShown[0]) : usual;
    const count = looseShown.length;
    const radius = Math.max(first.w, (count * diagonal(first) * 0.92) / (2 * Math.PI));
    looseShown.forEach((id, at) => out.set(id, onRing({ x: 0, y: 0 }, radius, (2 * Math.PI * at) / count)));
    return out;
  }
  let right = -120;
  let largest = 0;
  for (const team of teams) {
    const radius = circleRadii(team, sizeOf).R;
    circleOf(team, { x: right + 120 + radius, y: 0 }, sizeOf, out);
    right += 120 + 2 * radius;
    largest = Math.max(largest, radius);
  }
  wallSide(looseShown, right + 80, -0.6 * largest, sizeOf, out);
  return out;
}

/** A point on a ring. `angle` starts at the top. */
const onRing = ({ x, y }: Point, radius: number, angle: number): Point => ({
  x: x + radius * Math.cos(angle - Math.PI / 2),
  y: y + radius * Math.sin(angle - Math.PI / 2),
});

function circleRadii(team: Team, sizeOf: SizeOf) {
  const groups = columnsOf(team);
  const heads = groups.flatMap(({ head }) => head ?? []);
  const members = groups.flatMap((group) => group.members);
  const headDiagonal = heads[0] ? diagonal(sizeOf(heads[0])) : 0;
  const member = members[0] ? sizeOf(members[0]) : usual;
  const r1 = Math.max(
    diagonal(sizeOf(team.id)) / 2 + headDiagonal / 2 + 34,
    (heads.length * headDiagonal) / (2 * Math.PI),
  );
  // many members alternate between two rings
  const zigzag = members.length > 12 ? member.h + 10 : 0;
  const r2 = Math.max(
    r1 + headDiagonal / 2 + diagonal(member) / 2,
    (members.length * diagonal(member)) / (zigzag ? 2 : 1) / (2 * Math.PI),
  );
  return { groups, heads, r1, r2, zigzag, R: r2 + zigzag + diagonal(member) / 2 };
}

function circleOf(team: Team, centre: Point, sizeOf: SizeOf, out: Centres) {
  const { groups, heads, r1, r2, zigzag } = circleRadii(team, sizeOf);
  out.set(team.id, centre);
  heads.forEach((id, at) => out.set(id, onRing(centre, r1, (2 * Math.PI * (at + 0.5)) / heads.length)));
  const shares = groups.map(({ members }) => Math.max(1, members.length));
  const all = shares.reduce((sum, share) => sum + share, 0);
  const count = groups.reduce((sum, { members }) => sum + members.length, 0);
  let start = 0;
  let number = 0;
  groups.forEach(({ members }, group) => {
    const sweep = (2 * Math.PI * shares[group]!) / all;
    members.forEach((id, at) => {
      const isLastOfOdd = count % 2 === 1 && number === count - 1;
      const isOuter = number++ % 2 === 1 || isLastOfOdd;
      const radius = r2 + (isOuter ? zigzag : 0);
      out.set(id, onRing(centre, radius, start + (sweep * (at + 0.5)) / members.length));
    });
    start += sweep;
  });
}

/** Places the cards in rows, in the proportions of the window. A shorter last row is centred. */
export function shapeGrid(ids: readonly string[], area: Size, sizeOf: SizeOf): Centres {
  const { w, h } = ids[0] ? sizeOf(ids[0]) : usual;
  const [cellW, cellH] = [w + 14, h + 14];
  const wide = Math.max(320, area.w - 44);
  const high = Math.max(240, area.h - 120);
  const fitting = Math.round(Math.sqrt(ids.length * (wide / high) * (cellH / cellW)));
  const columns = Math.min(Math.max(2, fitting), ids.length);
  return inRows(ids, columns, cellW, cellH);
}

function inRows(ids: readonly string[], columns: number, cellW: number, cellH: number): Centres {
  return new Map(
    ids.map((id, at) => {
      const row = Math.floor(at / columns);
      const inRow = Math.min(columns, ids.length - row * columns);
      return [id, { x: ((at % columns) - (inRow - 1) / 2) * cellW, y: row * cellH + cellH / 2 }];
    }),
  );
}

/** Places the agents at work on top, in rows of their own, and all others below a clear gap. */
export function shapeFocus(
  order: readonly Placed[],
  isWorking: (id: string) => boolean,
  area: Size,
  sizeOf: SizeOf,
): Centres {
  const ids = order.map(({ id }) => id);
  const busy = ids.filter(isWorking);
  const others = ids.filter((id) => !isWorking(id));
  const { w, h } = ids[0] ? sizeOf(ids[0]) : usual;
  const rest = shapeGrid(others, area, sizeOf);
  if (!busy.length) return rest;
  const columns = Math.min(busy.length, Math.max(3, Math.round(Math.sqrt(ids.length * (area.w / area.h)))));
  const top = inRows(busy, columns, w + 14, h + 14);
  const gap = Math.ceil(busy.length / columns) * (h + 14) + 90;
  for (const [id, { x, y }] of rest) top.set(id, { x, y: y + gap });
  return top;
}
