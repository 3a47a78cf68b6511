// The curves of the map's edges: their SVG paths, and the points along which dots move.
import { clamp } from '../page/text.ts';
import { GM } from './layout.ts';

export interface Pt {
  x: number;
  y: number;
}

interface Box {
  x: number;
  y: number;
  w: number;
  h: number;
}

export interface Poly {
  pts: Pt[];
  /** The curve's length up to each point. */
  cum: number[];
  len: number;
}

export interface Curve {
  d: string;
  pts: Pt[];
}

const r1 = (value: number) => Math.round(value * 10) / 10;
const at = ({ x, y }: Pt) => `${r1(x)},${r1(y)}`;

/** Where edges leave a card. `f` is the writing direction: 1 for left to right, -1 for right to left. */
export const outPt = ({ x, y, w, h }: Box, f: number): Pt => ({ x: f > 0 ? x + w : x, y: y + h / 2 });
export const inPt = (box: Box, f: number): Pt => outPt(box, -f);

export function cubic(p0: Pt, p1: Pt, p2: Pt, p3: Pt, steps: number): Curve {
  const pts = Array.from({ length: steps + 1 }, (_, step) => {
    const t = step / steps;
    const u = 1 - t;
    const [a, b, c, d] = [u ** 3, 3 * u * u * t, 3 * u * t * t, t ** 3];
    return { x: a * p0.x + b * p1.x + c * p2.x + d * p3.x, y: a * p0.y + b * p1.y + c * p2.y + d * p3.y };
  });
  return { d: `M${at(p0)} C${at(p1)} ${at(p2)} ${at(p3)}`, pts };
}

export function sCurve(p0: Pt, p3: Pt, f: number): Curve {
  const reach = Math.max(48, Math.abs(p3.x - p0.x) / 2);
  return cubic(p0, { x: p0.x + f * reach, y: p0.y }, { x: p3.x - f * reach, y: p3.y }, p3, 36);
}

/**
 * A curve to a card that isn't further along in writing direction than the card where the curve starts. It leaves the
 * first card and reaches the second on the same side.
 */
export function loopArc(p0: Pt, p3: Pt, f: number): Curve {
  const bulge = 84 + Math.min(0.22 * Math.abs(p3.y - p0.y), 230);
  return cubic(p0, { x: p0.x + f * bulge, y: p0.y }, { x: p3.x + f * bulge, y: p3.y }, p3, 40);
}

/** Three lines, to show that many agents stand behind one card. */
export function bundle(p0: Pt, p3: Pt, f: number): Curve {
  const [above, middle, below] = [-10, 0, 10].map((dy) => sCurve(p0, { x: p3.x, y: p3.y + dy }, f));
  return { d: `${above!.d} ${middle!.d} ${below!.d}`, pts: middle!.pts };
}

export function gutterArc(a: Box, b: Box, f: number): Curve {
  const [p0, p3] = [outPt(a, f), outPt(b, f)];
  const bulge = GM.gut - 4;
  return cubic(p0, { x: p0.x + f * bulge, y: p0.y }, { x: p3.x + f * bulge, y: p3.y }, p3, 40);
}

/**
 * The line between two cards in a narrow window, where the map is a list: down from the parent's lower edge, then
 * sideways into the child.
 */
export function elbow(parent: Box, child: Box, isOwner: boolean, f: number): Curve {
  const inset = isOwner ? 26 : 22;
  const x = f > 0 ? parent.x + inset : parent.x + parent.w - inset;
  const top = parent.y + parent.h;
  const end = inPt(child, f);
  const r = Math.max(2, Math.min(10, Math.abs(end.x - x) - 2, end.y - top - 2));
  const turn = { x, y: end.y - r };
  const after = { x: x + f * r, y: end.y };
  const curve = Array.from({ length: 6 }, (_, step) => {
    const t = (step + 1) / 6;
    const u = 1 - t;
    return {
      x: u * u * turn.x + 2 * u * t * x + t * t * after.x,
      y: u * u * turn.y + 2 * u * t * end.y + t * t * after.y,
    };
  });
  const corner = { x, y: end.y };
  return {
    d: `M${at({ x, y: top })} L${at(turn)} Q${at(corner)} ${at(after)} L${at(end)}`,
    pts: [{ x, y: top }, turn, ...curve, end],
  };
}

export function polyPrep(pts: Pt[]): Poly {
  const cum = [0];
  for (let i = 1; i < pts.length; i++)
    cum.push(cum[i - 1]! + Math.hypot(pts[i]!.x - pts[i - 1]!.x, pts[i]!.y - pts[i - 1]!.y));
  return { pts, cum, len: cum.at(-1)! };
}

export function polyAt({ pts, cum, len }: Poly, distance: number): Pt {
  const wanted = clamp(distance, 0, len);
  let [low, high] = [0, cum.length - 1];
  while (high - low > 1) {
    const middle = (low + high) >> 1;
    if (cum[middle]! <= wanted) low = middle;
    else high = middle;
  }
  const [a, b] = [pts[low]!, pts[high] ?? pts[low]!];
  const share = (wanted - cum[low]!) / (cum[high]! - cum[low]! || 1);
  return { x: a.x + (b.x - a.x) * share, y: a.y + (b.y - a.y) * share };
}
