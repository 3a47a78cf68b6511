// The lines of the map. A large team has a hundred lines, each thousands of pixels long, so drawing them must be cheap:
// moving lines have a layer of their own, and resting lines get their dashes from a gradient.
import { shape } from '../../../shared/svg-shape.ts';
import { whenDifferent } from '../../../shared/when-different.ts';
import { linePath, type Position } from './overview-layout.ts';
import type { OverviewEdge } from './overview-model.ts';

export function mapLines() {
  const stripes = shape('linearGradient', {
    id: 'handoff-stripes',
    gradientUnits: 'userSpaceOnUse',
    x2: 5,
    y2: 5,
    spreadMethod: 'repeat',
  });
  stripes.append(
    shape('stop', { offset: 0.6, 'stop-color': 'currentColor' }),
    shape('stop', { offset: 0.6, 'stop-color': 'currentColor', 'stop-opacity': 0 }),
  );
  const [resting, moving] = [sheet('resting', stripes), sheet('moving')];

  function show(edges: OverviewEdge[], positions: Map<string, Position>) {
    const cards = [...positions.values()];
    const paths = edges.flatMap((edge) => {
      const [from, to] = [positions.get(edge.from), positions.get(edge.to)];
      const state = edge.kind === 'handoff' ? edge.state : 'idle';
      return from && to ? [{ d: linePath(from, to, cards), class: edge.kind, 'data-state': state }] : [];
    });
    resting.show(paths.filter((path) => path['data-state'] !== 'working'));
    moving.show(paths.filter((path) => path['data-state'] === 'working'));
  }
  return { nodes: [resting.node, moving.node], show };
}

function sheet(name: string, ...always: Element[]) {
  const node = shape('svg', { class: name, 'aria-hidden': 'true' });
  const draw = whenDifferent();
  const show = (paths: Record<string, string>[]) =>
    draw(paths, () => node.replaceChildren(...always, ...paths.map((path) => shape('path', path))));
  return { node, show };
}
