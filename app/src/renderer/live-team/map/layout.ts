// Computes the positions of the map's nodes, in pixels at full size.
import { clamp } from '../page/text.ts';
import { walkTree, type TreeNode } from './tree.ts';

/** Measures for the map in wide windows (the mode "canvas"). */
const GC = {
  ownerW: 212,
  ownerH: 92,
  w: 292,
  h: 90,
  ch: 50,
  fh: 70,
  fxh: 36,
  eh: 84,
  gap0: 172,
  gap: 150,
  row: 14,
  group: 30,
  crow: 8,
  pad: 110,
  ownerCap: 330,
};

/** Measures for the map in narrow windows, where it is a list (the mode "scroll"). */
export const GM = {
  pad: 12,
  gut: 22,
  ownerH: 70,
  h: 84,
  ch: 50,
  fh: 64,
  fxh: 38,
  eh: 78,
  rootInd: 40,
  kidInd: 36,
  row: 10,
  group: 16,
  crow: 6,
};

interface Laid {
  nodes: TreeNode[];
  width: number;
  height: number;
}

type Measures = Pick<typeof GM, 'ownerH' | 'h' | 'ch' | 'fh' | 'fxh' | 'eh' | 'row' | 'group' | 'crow'>;

function heightOf({ kind, compact }: TreeNode, of: Measures): number {
  if (kind === 'owner') return of.ownerH;
  if (kind === 'fold') return of.fh;
  if (kind === 'foldx') return of.fxh;
  if (kind === 'eph') return of.eh;
  return compact ? of.ch : of.h;
}

function gapBetween(one: TreeNode, other: TreeNode, of: Measures): number {
  if (one.compact && other.compact) return of.crow;
  if (one.kind === 'foldx' || other.kind === 'foldx') return 10;
  return one.kids.length || other.kids.length ? of.group : of.row;
}

const allOf = (root: TreeNode) => {
  const nodes: TreeNode[] = [];
  walkTree(root, (node) => nodes.push(node));
  return nodes;
};

function mirror(nodes: TreeNode[], width: number, rtl: boolean) {
  if (rtl) for (const node of nodes) node.x = width - node.x - node.w;
}

export function layoutCanvas(root: TreeNode, rtl: boolean): Laid {
  const bands = new Map<TreeNode, number>();
  const nodes = allOf(root);
  for (const node of nodes) {
    node.w = node.kind === 'owner' ? GC.ownerW : GC.w;
    node.h = heightOf(node, GC);
    node.x = node.depth ? GC.ownerW + GC.gap0 + (node.depth - 1) * (GC.w + GC.gap) : 0;
  }
  const blockOf = ({ kids }: TreeNode) =>
    kids.reduce((sum, kid, at) => sum + bands.get(kid)! + (at ? gapBetween(kids[at - 1]!, kid, GC) : 0), 0);
  for (const node of [...nodes].reverse()) bands.set(node, Math.max(node.h, blockOf(node)));

  function stack(kids: TreeNode[], from: number) {
    let y = from;
    kids.forEach((kid, at) => {
      if (at) y += gapBetween(kids[at - 1]!, kid, GC);
      place(kid, y);
      y += bands.get(kid)!;
    });
  }
  function place(node: TreeNode, top: number) {
    const { kids, h } = node;
    const band = bands.get(node)!;
    if (!kids.length) return void (node.y = top);
    stack(kids, top + (band - blockOf(node)) / 2);
    const [first, last] = [kids[0]!, kids.at(-1)!];
    const middle = (first.y + first.h / 2 + last.y + last.h / 2) / 2;
    node.y = clamp(middle - h / 2, top, top + band - h);
  }
  stack(root.kids, 0);

  // centre the owner on the active agents, not on the idle ones below them
  const restAt = root.kids.findIndex(({ compact, kind }) => compact || kind === 'foldx');
  const leading = root.kids.slice(0, restAt < 0 ? undefined : restAt).flatMap(allOf);
  const top = leading.length ? Math.min(...leading.map(({ y }) => y)) : 0;
  const bottom = leading.length ? Math.max(...leading.map(({ y, h }) => y + h)) : root.h;
  root.y = clamp((top + bottom - root.h) / 2, top, top + GC.ownerCap);

  const highest = Math.min(...nodes.map(({ y }) => y));
  for (const node of nodes) {
    node.x += GC.pad;
    node.y += GC.pad - highest;
  }
  const width = Math.max(...nodes.map(({ x, w }) => x + w)) + GC.pad + 160;
  const height = Math.max(...nodes.map(({ y, h }) => y + h)) + GC.pad;
  mirror(nodes, width, rtl);
  return { nodes, width, height };
}

export function layoutScroll(root: TreeNode, width: number, rtl: boolean): Laid {
  const nodes = allOf(root);
  Object.assign(root, { x: GM.pad, y: GM.pad, w: width - 2 * GM.pad, h: GM.ownerH });
  let y = GM.pad + GM.ownerH + 18;
  function stack(kids: TreeNode[], x: number) {
    kids.forEach((kid, at) => {
      if (at) y += gapBetween(kids[at - 1]!, kid, GM);
      const h = heightOf(kid, GM);
      Object.assign(kid, { x, y, h, w: Math.max(170, width - x - GM.pad - GM.gut) });
      y += h;
      if (!kid.kids.length) return;
      y += 12;
      stack(kid.kids, x + GM.kidInd);
    });
  }
  stack(root.kids, GM.pad + GM.rootInd);
  mirror(nodes, width, rtl);
  return { nodes, width, height: y + GM.pad + 96 };
}
