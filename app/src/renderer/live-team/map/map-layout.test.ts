import { beforeEach, expect, test } from 'vitest';
import { ingestAgents, ingestOps } from '../live-model/ingest.ts';
import { S } from '../live-model/store.ts';
import { newMission } from '../missions/missions.ts';
import { boxPlace } from '../writing/box-place.ts';
import { cubic, polyAt, polyPrep } from './curves.ts';
import { layoutCanvas, layoutScroll } from './layout.ts';
import { buildTree } from './tree.ts';

const idle = (count: number) => Array.from({ length: count }, (_, at) => ({ id: `i${at}`, name: `I${at}` }));
const team = [
  { id: 'lead', name: 'Lead' },
  { id: 'one', name: 'One', manager_agent_id: 'lead' },
  { id: 'two', name: 'Two', manager_agent_id: 'lead', description: 'bakes bread' },
];

beforeEach(() => {
  Object.assign(S, { ready: false, query: '', filter: 'all', foldOpen: false });
  for (const map of [S.missions, S.live, S.recent, S.frozen]) map.clear();
  ingestOps({});
});

const keysOf = () => buildTree('canvas').kids.map(({ key, compact }) => key + (compact ? '-' : ''));

test('more than six idle agents fold into one card, unless they are looked for or have something to do', () => {
  ingestAgents([...team, ...idle(6)]);
  expect(keysOf()).toHaveLength(7);
  ingestAgents([...team, ...idle(7)]);
  expect(keysOf()).toEqual(['a:lead', 'fold']);
  S.foldOpen = true;
  expect(keysOf().slice(0, 3)).toEqual(['a:lead', 'foldx', 'a:i0-']);
  S.foldOpen = false;
  newMission('i3', 'Go', 'demo');
  expect(keysOf()).toEqual(['a:lead', 'a:i3', 'a:i0', 'a:i1', 'a:i2', 'a:i4', 'a:i5', 'a:i6']);
  S.query = 'BREAD';
  const [lead, commanded] = buildTree('canvas').kids;
  expect([lead!.ctx, lead!.kids.map(({ key, ctx }) => [key, ctx]), commanded!.ctx]).toEqual([
    true,
    [['a:two', false]],
    true,
  ]);
});

test('whoever a command involves keeps its place while the work goes on', () => {
  ingestAgents(team);
  const order = () => buildTree('canvas').kids[0]!.kids.map(({ id }) => id);
  ingestOps({ agents: [{ agent: { id: 'two' }, working_now_count: 1 }] });
  newMission('two', 'Go', 'demo');
  expect(order()).toEqual(['two', 'one']);
  S.recent.clear();
  ingestOps({});
  expect(order()).toEqual(['two', 'one']);
});

test('nothing overlaps on the plane or in the list, and a page that runs from the right is mirrored', () => {
  ingestAgents([...team, ...idle(9)]);
  S.foldOpen = true;
  for (const rtl of [false, true]) {
    for (const laid of [
      layoutCanvas(buildTree('canvas'), rtl),
      layoutScroll(buildTree('scroll'), 300, rtl),
    ]) {
      const { nodes, width, height } = laid;
      for (const [at, a] of nodes.entries()) {
        expect(a.x >= 0 && a.y >= 0 && a.y + a.h <= height && a.w >= 170).toBe(true);
        for (const b of nodes.slice(at + 1)) {
          const apart = a.x + a.w <= b.x || b.x + b.w <= a.x || a.y + a.h <= b.y || b.y + b.h <= a.y;
          expect(apart, `${a.key} ${b.key}`).toBe(true);
        }
      }
      if (width > 300) expect(nodes[0]!.x > nodes[1]!.x).toBe(rtl);
    }
  }
});

test('points along a curve run from its start to its end', () => {
  const at = (x: number, y: number) => ({ x, y });
  const { d, pts } = cubic(at(0, 0), at(50.04, 0), at(50, 100), at(100, 100), 40);
  const poly = polyPrep(pts);
  expect(d).toBe('M0,0 C50,0 50,100 100,100');
  expect([polyAt(poly, -5), polyAt(poly, poly.len + 5)]).toEqual([at(0, 0), at(100, 100)]);
  expect(polyAt(poly, poly.len / 2).y).toBeCloseTo(50, 0);
});

test.each([
  [{ left: 100, top: 300, width: 200, height: 100 }, false, { x: 316, y: 304 }],
  [{ left: 100, top: 300, width: 200, height: 100 }, true, { x: 100, y: 86 }],
  [{ left: 700, top: 500, width: 200, height: 100 }, false, { x: 616, y: 286 }],
  [{ left: -40, top: 90, width: 200, height: 480 }, true, { x: 12, y: 388 }],
])('a box beside %j stands at its side, else below or above it (%#)', (rect, growsToEnd, place) => {
  const space = { width: 1000, height: 600, top: 80, rtl: false };
  expect(boxPlace({ rect, growsToEnd }, { width: 372, height: 200 }, space)).toEqual(place);
});
